#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/host_system/provider.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

/// Serves some methods of the managed object "pexaSystemEx". Python scripts serve its other methods. Any number of
/// calls may run at the same time.
class PexaSystemExImpl : public Kor::Host::PexaSystemExSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that this class implements, by their names in API calls. A script can implement others.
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

    // These methods manage the network interfaces that carry storage traffic. system_ex.cpp defines them.
    void GetPexaNics(const OptionalText& trafficType, Welmo::Ref<Nics>& nics) override;
    void RefreshPexaKelmnics(const OptionalText& name) override;
    void SelectPexaKelmnic(const std::string& trafficType, const std::string& name, Welmo::Ref<Nics>& nics) override;
    void DeselectPexaKelmnic(const std::string& trafficType, const std::string& name, Welmo::Ref<Nics>& nics) override;

    // These methods find the objects that use a storage policy, and the policies of objects. policy_queries.cpp defines
    // them.
    void GetAssociatedObjects(const std::string& profileId, const Welmo::Optional<int>& generation,
                              const Welmo::Optional<int>& start, const Welmo::Optional<int>& limit,
                              Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult>& page) override;
    void GetAssociatedGavroProfile(
        Names* uuids, Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>>& profiles) override;
    void QueryObjectsWithPolicy(
        Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterSpec>* specs, const Welmo::Optional<int>& limit,
        Welmo::Ref<Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterResult>>& results) override;

    // Checks whether objects comply with their storage policies. The results may not be available yet, so this can wait
    // up to 4 s for each of the `specs`. compliance.cpp defines this method.
    void GetObjectComplianceDetail(Ardel::DataArray<Kor::Pexa::Host::PexaComplianceQuerySpec>* specs,
                                   Welmo::Ref<ComplianceResults>& results) override;

    // These methods serve the high-availability service: they store its metadata about virtual machines, and watch
    // objects for it. vm_methods.cpp defines them.
    void QueryVmMetadata(Names* vmIds, const OptionalText& datastoreUrl,
                         Welmo::Ref<VmMetadataResults>& results) override;
    void UpdateVmMetadata(VmMetadataInputs* inputs, int timeout, Welmo::Ref<VmMetadataResults>& results) override;
    void ClearVmMetadata(int timeout, Welmo::Ref<VmMetadataResults>& results) override;
    void VmMonitorWatchObjects(Names* objects, const OptionalText& datastore) override;
    void VmMonitorUnwatchObjects(Names* objects, const OptionalText& datastore) override;

    // Checks whether the files of virtual machines are accessible. vm_accessibility.cpp defines this method.
    void QueryVmsAccessibility(Names* paths, Welmo::Ref<FileAccessibility>& results) override;

    // These methods read the cluster's directory. syncing_objects.cpp defines them.
    void QuerySyncingPexaObjects(Names* uuids, const Welmo::Optional<int>& start, const Welmo::Optional<int>& limit,
                                 const Welmo::Optional<bool>& includeSummary,
                                 Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult>& result) override;
    void GetTopLevelDirectories(const OptionalText& datastore,
                                Welmo::Ref<Ardel::DataArray<Kor::KeyValue>>& result) override;

    // These methods list the host's storage objects, read I/O counters, and query the clusters' sizes and the AWS
    // credentials. object_listing.cpp defines them.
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
