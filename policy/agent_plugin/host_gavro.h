#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/log.h"
#include "types/kor/host/storage_policy_interfaces.h"

/// Serves the host's cache of storage policies to API clients. Each call reads or changes the cache directly.
/// Exceptions of the cache are returned to the client as faults.
class HostGavroImpl : public Kor::Host::HostGavro, public Ardel::ManagedObjectImpl {
public:
    HostGavroImpl(const std::string& id, Welmo::Service::Logger* logger) : ManagedObjectImpl(id), _logger(logger) {}

    /// These two replace all policies or all datastores. A null or empty array deletes them all.
    void PushPolicyInfo(Ardel::DataArray<Kor::Host::HostGavroPolicyInfo>* gavroPolicyInfo) override;
    void PushDatastoreInfo(Ardel::DataArray<Kor::Host::HostGavroDatastoreInfo>* gavroDatastoreInfo) override;
    void ComputeHashInfo(Welmo::Ref<Kor::Host::HostGavroHashInfo>& result) override;
    /// These two return all policies or all datastores. If there are none, they leave `result` unset.
    void RetrieveAllPolicyInfo(Welmo::Ref<Ardel::DataArray<Kor::Host::HostGavroPolicyInfo>>& result) override;
    void RetrieveAllDatastoreInfo(Welmo::Ref<Ardel::DataArray<Kor::Host::HostGavroDatastoreInfo>>& result) override;
    /// These two return an empty text if the cache has no such blob.
    std::string FetchDefaultPolicyBlob(const std::string& datastoreUrl) override;
    std::string FetchApplicablePolicyBlob(const std::string& profileId, const std::string& datastoreUrl) override;

private:
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};
