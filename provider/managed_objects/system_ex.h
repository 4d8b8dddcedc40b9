// The managed object "pexaSystemEx", as far as C++ answers for it.
#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/host_system/provider.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

/// Scripts answer for the methods that aren't declared here. Each group of methods has a file of its own. Any number of
/// calls may run at once.
class PexaSystemExImpl : public Kor::Host::PexaSystemExSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {
        "PexaGetAssociatedObjects",
        "PexaGetAssociatedGavroProfile",
        "PexaGetObjectComplianceDetail",
        "QueryObjectsWithPolicy",
        "PexaQuerySyncingPexaObjects",
        "QueryVmsAccessibility",
        "VmMonitorWatchObjects",
        "VmMonitorUnwatchObjects",
        "ClearVmMetadata",
        "QueryVmMetadata",
        "UpdateVmMetadata",
        "GetTopLevelDirectories",
        "GetDobmObjects",
        "GetDobmObjectStats",
        "GetDobmClientRoleStats",
        "QueryClusterRuntimeInfo",
        "QueryObjectsNeedUpgrade",
        "QueryPexaAwsCredentials",
        "GetPexaNics",
        "SelectPexaKelmnic",
        "DeselectPexaKelmnic",
        "RefreshPexaKelmnics",
    };

    using Nics = Ardel::DataArray<Ardel::KeyAnyValue>;
    using Names = Ardel::Array<std::string>;
    using FileAccessibility = Ardel::DataArray<Kor::Host::DatastoreSystemVmFileAccessibilityResult>;
    using VmMetadataInputs = Ardel::DataArray<Kor::Vm::MetadataManager::VmMetadataInput>;
    using VmMetadataResults = Ardel::DataArray<Kor::Vm::MetadataManager::VmMetadataResult>;
    using Pairs = Ardel::DataArray<Kor::KeyValue>;
    using OptionalText = Welmo::Optional<std::string>;
    using ComplianceResults = Ardel::DataArray<Kor::Pexa::Host::ComplianceResult>;

    PexaSystemExImpl(const std::string& id, const Welmo::Ref<PexaSystemProvider>& provider);

    // The provider answers: system_ex.cpp
    void GetPexaNics(const OptionalText& trafficType, Welmo::Ref<Nics>& nics) override;
    void RefreshPexaKelmnics(const OptionalText& name) override;
    void SelectPexaKelmnic(const std::string& trafficType, const std::string& name, Welmo::Ref<Nics>& nics) override;
    void DeselectPexaKelmnic(const std::string& trafficType, const std::string& name, Welmo::Ref<Nics>& nics) override;

    // policy_queries.cpp
    void GetAssociatedObjects(const std::string& profileId, const Welmo::Optional<int>& generation,
                              const Welmo::Optional<int>& start, const Welmo::Optional<int>& limit,
                              Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult>& page) override;
    void GetAssociatedGavroProfile(
        Names* uuids, Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>>& profiles) override;
    void QueryObjectsWithPolicy(
        Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterSpec>* specs, const Welmo::Optional<int>& limit,
        Welmo::Ref<Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterResult>>& results) override;

    // compliance.cpp: waits up to 4 s for each of the specifications.
    void GetObjectComplianceDetail(Ardel::DataArray<Kor::Pexa::Host::PexaComplianceQuerySpec>* specs,
                                   Welmo::Ref<ComplianceResults>& results) override;

    // What high availability keeps and watches: vm_methods.cpp
    void QueryVmMetadata(Names* vmIds, const OptionalText& datastoreUrl,
                         Welmo::Ref<VmMetadataResults>& results) override;
    void UpdateVmMetadata(VmMetadataInputs* inputs, int timeout, Welmo::Ref<VmMetadataResults>& results) override;
    void ClearVmMetadata(int timeout, Welmo::Ref<VmMetadataResults>& results) override;
    void VmMonitorWatchObjects(Names* objects, const OptionalText& datastore) override;
    void VmMonitorUnwatchObjects(Names* objects, const OptionalText& datastore) override;

    // vm_accessibility.cpp
    void QueryVmsAccessibility(Names* paths, Welmo::Ref<FileAccessibility>& results) override;

    // The cluster's directory answers: syncing_objects.cpp
    void QuerySyncingPexaObjects(Names* uuids, const Welmo::Optional<int>& start, const Welmo::Optional<int>& limit,
                                 const Welmo::Optional<bool>& includeSummary,
                                 Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult>& result) override;
    void GetTopLevelDirectories(const OptionalText& datastore,
                                Welmo::Ref<Ardel::DataArray<Kor::KeyValue>>& result) override;

    // object_listing.cpp
    void GetDobmObjects(Welmo::Ref<Names>& uuids) override;
    void GetDobmObjectStats(const std::string& object, Welmo::Ref<Pairs>& counters) override;
    void GetDobmClientRoleStats(Welmo::Ref<Pairs>& counters) override;
    void QueryObjectsNeedUpgrade(int targetVersion, const Welmo::Optional<int>& limit, const OptionalText& clusterUuid,
                                 Welmo::Ref<Names>& uuids) override;
    void QueryClusterRuntimeInfo(Names* clusterUuids,
                                 Welmo::Ref<Ardel::DataArray<Kor::Pexa::ClusterRuntimeInfo>>& clusters) override;
    void QueryPexaAwsCredentials(Welmo::Ref<Kor::Pexa::Host::PexaAwsCredentials>& credentials) override;

private:
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<PexaSystemProvider> _provider;
};

}  // namespace Hostsvc
