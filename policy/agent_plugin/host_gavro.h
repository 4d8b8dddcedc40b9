#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/log.h"
#include "types/kor/host/storage_policy_interfaces.h"

/// Serves the host's storage-policy cache to remote callers. Every call works on the cache itself; what the cache
/// throws reaches the caller.
class HostGavroImpl : public Kor::Host::HostGavro, public Ardel::ManagedObjectImpl {
public:
    HostGavroImpl(const std::string& id, Welmo::Service::Logger* logger) : ManagedObjectImpl(id), _logger(logger) {}

    /// These two replace all there is; null or an empty array clears it.
    void PushPolicyInfo(Ardel::DataArray<Kor::Host::HostGavroPolicyInfo>* gavroPolicyInfo) override;
    void PushDatastoreInfo(Ardel::DataArray<Kor::Host::HostGavroDatastoreInfo>* gavroDatastoreInfo) override;
    void ComputeHashInfo(Welmo::Ref<Kor::Host::HostGavroHashInfo>& result) override;
    /// These two leave the result null when there is nothing.
    void RetrieveAllPolicyInfo(Welmo::Ref<Ardel::DataArray<Kor::Host::HostGavroPolicyInfo>>& result) override;
    void RetrieveAllDatastoreInfo(Welmo::Ref<Ardel::DataArray<Kor::Host::HostGavroDatastoreInfo>>& result) override;
    /// Empty when there is none, as below.
    std::string FetchDefaultPolicyBlob(const std::string& datastoreUrl) override;
    std::string FetchApplicablePolicyBlob(const std::string& profileId, const std::string& datastoreUrl) override;

private:
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};
