// The host system provider: everything that scripts and managed objects can do with this host's storage.
#pragma once

#include <functional>
#include <string>

#include "platform/base_types/pexa_configuration.h"
#include "platform/base_types/pexa_systems.h"
#include "platform/base_types/tasks.h"
#include "platform/kernel_control/hooks.h"
#include "platform/object_framework/values.h"
#include "platform/runtime/log.h"
#include "provider/backend/pexa_manager.h"
#include "provider/cluster/network.h"
#include "provider/decommission/phonehome.h"
#include "provider/host_state/request_cluster.h"
#include "provider/util/provider_lock.h"
#include "types/kor/cluster/configuration.h"
#include "types/kor/cluster/objects.h"
#include "types/kor/pexa/cluster_settings.h"
#include "types/kor/pexa/host/configuration.h"
#include "types/kor/pexa/host/disks.h"
#include "types/kor/pexa/host/objects.h"

namespace Hostsvc {

/// There is one in the process. Failures are faults; a task that is passed gets the progress, and its caller ends it.
/// The provider is its own lock: unless an operation says otherwise, its callers don't hold it, nor any other lock that
/// the host agent could need. AddEligibleDisks, HandleStorageEvent and RefreshPexaInfo have no caller in this tree.
class PexaSystemProvider : public virtual Welmo::System::LockableObject {
public:
    using Disks = Ardel::DataArray<Kor::Host::ScsiDisk>;
    using Mappings = Ardel::DataArray<Kor::Pexa::Host::DiskMapping>;
    using Names = Ardel::Array<std::string>;
    using Result = Welmo::Ref<Ardel::Any>;

    /// The start in the daemon. Runs once, on a pool thread, after the module is imported.
    virtual void Initialize() = 0;
    /// Reads the kernel's state anew and applies it. The caller holds the lock.
    virtual void Refresh() REQUIRES(theProviderLock) = 0;
    /// Ends what the provider has under way. Calls that come later still work, but nothing is repeated any more.
    virtual void Stop() = 0;

    /// Runs the callable at once, and then at most once in each interval while the same tag is queued again.
    virtual void QueueThrottledNotify(const std::string& tag, const std::function<void()>& callback,
                                      int intervalSeconds) = 0;
    /// Asks the host agent now to look at the storage datastore again. Failures are logged.
    virtual void RefreshPexaDatastore() = 0;
    /// The same without the configuration.
    virtual void RefreshPexaDatastoreNoConfig() = 0;

    virtual void QueryDisksForPexa(const Names* names, Welmo::Ref<Pexasvc::DiskResults>& results) = 0;
    virtual void AddDisks(Disks* disks, Kor::Task* task, Result& result) = 0;
    virtual void InitializeDisks(Mappings* mappings, const Welmo::Optional<std::uint8_t>& formatMode, Kor::Task* task,
                                 Result& result) = 0;
    virtual void AddEligibleDisks(Kor::Task* task) = 0;
    // Whoever lets data be moved off disks gives the cluster in which the host was when the request came.

    virtual void RemoveDisk(Disks* disks, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                            int timeoutSeconds, Kor::Task* task, Result& result) = 0;
    virtual void RemoveDiskMapping(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                                   const RequestCluster& cluster, const std::string& reason, int timeoutSeconds,
                                   Kor::Task* task, Result& result) = 0;
    virtual void UnmountDiskMapping(Mappings* mappings, Kor::Task* task, Result& result) = 0;
    virtual void UnmountDiskMappingEx(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                                      const RequestCluster& cluster, int timeoutSeconds, const std::string& reason,
                                      Kor::Task* task, Result& result) = 0;
    virtual void UpdateCapacityFlashStatusForDisks(const Names* names, bool isCapacityFlash) = 0;
    virtual void AddCapacityFlashTagForDisk(const std::string& name) = 0;
    virtual void RemoveCapacityFlashTagForDisk(const std::string& name) = 0;

    // The storage pool, erasing disks, and maintenance of disk groups.

    virtual void AddStoragePoolDisk(Kor::Pexa::Host::AddStoragePoolDiskSpec* specification, Kor::Task* task,
                                    Result& result) = 0;
    virtual void DeleteStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                       const RequestCluster& cluster, int timeoutSeconds, Kor::Task* task,
                                       Result& result) = 0;
    virtual void UnmountStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                        const RequestCluster& cluster, bool force, const std::string& reason,
                                        Kor::Task* task, Result& result) = 0;
    /// The mode is the storage kernel's word: "NoAction", "EnsureObjectAccessibility" or "EvacuateAllData".
    virtual void UnmountStoragePoolDisksByName(const Names& names, const RequestCluster& cluster, bool force,
                                               const std::string& mode, const std::string& reason, Kor::Task* task) = 0;
    virtual void UpdateStoragePoolDisk(const Kor::Pexa::Host::UpdateStoragePoolDiskSpec& specification) = 0;
    virtual void QueryStoragePoolDisks(Ardel::DataArray<Kor::Pexa::Host::StoragePoolDiskInfo>& infos) = 0;
    virtual void HandleStorageEvent() = 0;
    virtual void RebuildDiskGroup(const std::string& objectAction, const RequestCluster& cluster,
                                  const std::string& ssd, const std::string& uuid, const std::string& trim,
                                  Kor::Task* task, const std::string& reason) = 0;
    virtual void TrimPexaDisks(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option,
                               Kor::Task* task) = 0;
    virtual void IssueWipeDisk(const Names& disks, Kor::Task* task) = 0;
    virtual Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::WipeDiskStatus>> QueryWipeDiskStatus(const Names& disks) = 0;
    virtual Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::AbortWipeDiskStatus>> AbortWipeDisk(const Names& disks) = 0;

    /// What the whole cluster is configured with next. Whoever gets it can read the cluster's data.
    virtual Welmo::Ref<Kor::Pexa::Host::ClusterKeys> GenerateClusterKeys(
        const Kor::Pexa::Host::EncryptionInfo& information, const std::string& operation) = 0;
    /// Brings all objects of the cluster under its present data key. Returns when that is under way, and ends the task
    /// when it is done. Of two such calls for the same key the second takes the work over. 0 seconds mean no time-out.
    virtual void ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task) = 0;

    // The whole host out of service and back. One such operation runs at a time; others end with the
    // concurrent-decommission fault. Without a specification, or a mode in it, the host agent's option says what
    // happens to the data. The first two end the task themselves.

    virtual void EnterMaintenanceMode(Kor::Host::MaintenanceSpec* specification, Kor::Task* task) = 0;
    virtual void ExitMaintenanceMode(Kor::Task* task) = 0;
    /// 0 seconds mean no time-out.
    virtual void EvacuateNode(Kor::Host::MaintenanceSpec* specification, int timeoutSeconds, Kor::Task* task) = 0;
    virtual void RecommissionNode(Kor::Task* task) = 0;

    /// How much is left to synchronise in the cluster, and a page of the objects that do. The filter may be null.
    virtual Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> QuerySyncingPexaObjectsSummary(
        const Kor::Cluster::PexaSyncingObjectFilter* filter) = 0;

    /// Which of the hosts suit each machine. `vms` has the objects of each machine by its uuid, `sizes` in the same
    /// order its bytes. The position divides the hosts into sites where nothing else does.
    virtual Welmo::Ref<Kor::Pexa::Host::BlncStats> QueryPexaBlncStats(const Names& members,
                                                                      const Ardel::DataArray<Ardel::KeyAnyValue>& vms,
                                                                      const Ardel::DataArray<Ardel::KeyAnyValue>& sizes,
                                                                      int splitPosition) = 0;

    /// A page of the objects that this host owns with a profile, and the profiles of given ones: see PexaObjProfCache.
    virtual Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> GetAssociatedObjects(const std::string& profileId,
                                                                                          int generation, int start,
                                                                                          int limit) = 0;
    virtual Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>> GetAssociatedGavroProfile(
        const Names& uuids) = 0;

    // The host's place in its clusters. An empty uuid means the first one.

    /// For a cluster that the host isn't in, the status stays as it was.
    virtual void QueryHostStatus(Welmo::Ref<Kor::Pexa::Host::ClusterStatus>& status, const std::string& clusterUuid)
        REQUIRES(theProviderLock) = 0;
    virtual void GetConfigGeneration(Welmo::Ref<Kor::Cluster::PexaConfigGeneration>& generation,
                                     const std::string& clusterUuid) = 0;
    virtual void UpdateConfigGeneration(const std::string& saldUuid, std::int64_t number, std::int64_t time,
                                        const std::string& clusterUuid) = 0;
    virtual bool IsLargeScaleClusterSupport() = 0;
    virtual void StartCleanupStaleQuilmEntries() = 0;

    // The network interfaces that carry the product's traffic: names by its kind.

    using Nics = Ardel::DataArray<Ardel::KeyAnyValue>;
    virtual void RefreshPexaInfo(std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics) = 0;
    virtual void GetPexaNics(const std::string& trafficType, Welmo::Ref<Nics>& nics) = 0;
    virtual void RefreshPexaKelmnics(const std::string& name) = 0;
    virtual void SelectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics) = 0;
    virtual void DeselectPexaKelmnic(const std::string& name, const std::string& trafficType,
                                     Welmo::Ref<Nics>& nics) = 0;

    /// Changes what the configuration names, also whether the host is in a cluster. Ends the task itself, and returns
    /// before that when the host has to leave its mode first.
    virtual void Update(const Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, const NicConfigs& nics,
                        const Welmo::Ref<Kor::Task>& task) = 0;
    virtual void GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh, bool extended) = 0;
    /// How much the resynchronisation does at present. Without a limit for it the answer stays as it was.
    virtual void GetResyncIops(Welmo::Ref<Kor::Pexa::ResyncIopsInfo>& info) = 0;
    virtual void GetPexaMetricsConfig(Welmo::Ref<Kor::Pexa::MetricsConfig>& config) = 0;
    /// The caller holds the lock.
    virtual void GetPexaRuntimeInfo(Welmo::Ref<Kor::Pexa::Host::PexaRuntimeInfo>& info) REQUIRES(theProviderLock) = 0;
    virtual bool IsPexaEnabled() = 0;
    virtual bool IsModeEnabled() = 0;

    /// The policies of the datastores' own objects follow the cluster's shape, which may have changed. With
    /// `checkWitness`, one host of the cluster sees to it.
    virtual void TriggerMetadataObjectReconfigure(bool checkWitness) = 0;

    /// Ends the task itself.
    virtual void CreateDedupStore(const std::string& dedupStoreUuid, Kor::Task* task) = 0;
};

/// Creates the process's provider. Outside the daemon it serves calls, but follows nothing. Throws when the storage
/// kernel can't be reached.
void CreatePexaSystemKelmProvider(Welmo::Service::Logger* parentLogger, int accessUpdatePeriod, int refreshInterval,
                                  bool daemonMode,
                                  const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl,
                                  const PhonehomeFinder& findPhonehomeCallback,
                                  Welmo::Ref<PexaSystemProvider>& provider);

}  // namespace Hostsvc
