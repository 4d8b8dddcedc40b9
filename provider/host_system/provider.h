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

/// The interface of the host system provider, which performs all operations on this host's storage that scripts and API
/// clients request. There is only one provider in the process.
///
/// A failed operation throws a fault. An operation with a `task` parameter reports its progress to this task. The
/// caller must end the task after the operation, unless a comment says that the operation does this itself.
///
/// The provider is also a lock: the provider lock. Hold it when you call a function that is marked with
/// REQUIRES(theProviderLock). Call all other functions without this lock, and without any other lock that the host
/// agent might need.
///
/// In this repository, only tests call AddEligibleDisks() and HandleStorageEvent(), and nothing calls
/// RefreshPexaInfo().
class PexaSystemProvider : public virtual Welmo::System::LockableObject {
public:
    using Disks = Ardel::DataArray<Kor::Host::ScsiDisk>;
    using Mappings = Ardel::DataArray<Kor::Pexa::Host::DiskMapping>;
    using Names = Ardel::Array<std::string>;
    using Result = Welmo::Ref<Ardel::Any>;

    /// Starts the provider in the daemon. Called once, on a thread of the application's pool, after the daemon has
    /// imported the provider's Python module.
    virtual void Initialize() = 0;
    /// Makes the kernel read its state again, and updates all components to match it.
    virtual void Refresh() REQUIRES(theProviderLock) = 0;
    /// Ends the provider's running operations. Other functions can still be called afterward, but failures are no
    /// longer retried.
    virtual void Stop() = 0;

    /// Limits how often a notification is sent. The first call with a `tag` runs `callback` as soon as possible on
    /// another thread. If more calls with this tag follow during the interval, `callback` runs once more at the end of
    /// the interval.
    virtual void QueueThrottledNotify(const std::string& tag, const std::function<void()>& callback,
                                      int intervalSeconds) = 0;
    /// Makes the host agent refresh its information about the storage datastore, and sends it the host's configuration.
    /// Returns when this is done. Failures are logged.
    virtual void RefreshPexaDatastore() = 0;
    /// Does the same as RefreshPexaDatastore(), but without sending the configuration.
    virtual void RefreshPexaDatastoreNoConfig() = 0;

    virtual void QueryDisksForPexa(const Names* names, Welmo::Ref<Pexasvc::DiskResults>& results) = 0;
    virtual void AddDisks(Disks* disks, Kor::Task* task, Result& result) = 0;
    virtual void InitializeDisks(Mappings* mappings, const Welmo::Optional<std::uint8_t>& formatMode, Kor::Task* task,
                                 Result& result) = 0;
    virtual void AddEligibleDisks(Kor::Task* task) = 0;

    // In the next functions, `cluster` is the cluster to which this host belonged when the request arrived. If the host
    // has left that cluster meanwhile, the functions fail instead of evacuating data from disks.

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

    // The next functions manage the storage pool, erase disks, and rebuild disk groups.

    virtual void AddStoragePoolDisk(Kor::Pexa::Host::AddStoragePoolDiskSpec* specification, Kor::Task* task,
                                    Result& result) = 0;
    virtual void DeleteStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                       const RequestCluster& cluster, int timeoutSeconds, Kor::Task* task,
                                       Result& result) = 0;
    virtual void UnmountStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                        const RequestCluster& cluster, bool force, const std::string& reason,
                                        Kor::Task* task, Result& result) = 0;
    /// `mode` says what to do with the data on the disks: "NoAction", "EnsureObjectAccessibility" or "EvacuateAllData".
    virtual void UnmountStoragePoolDisksByName(const Names& names, const RequestCluster& cluster, bool force,
                                               const std::string& mode, const std::string& reason, Kor::Task* task) = 0;
    virtual void UpdateStoragePoolDisk(const Kor::Pexa::Host::UpdateStoragePoolDiskSpec& specification) = 0;
    virtual void QueryStoragePoolDisks(Ardel::DataArray<Kor::Pexa::Host::StoragePoolDiskInfo>& infos) = 0;
    virtual void HandleStorageEvent() = 0;
    virtual void RebuildDiskGroup(const std::string& objectAction, const RequestCluster& cluster,
                                  const std::string& ssd, const std::string& uuid, const std::string& trim,
                                  Kor::Task* task, const std::string& reason) = 0;
    /// Trims the disks. Throws SystemError if the kernel refuses.
    virtual void TrimPexaDisks(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option,
                               Kor::Task* task) = 0;
    /// Starts to erase the disks, and returns immediately. Ends the task itself when all disks are erased.
    virtual void IssueWipeDisk(const Names& disks, Kor::Task* task) = 0;
    virtual Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::WipeDiskStatus>> QueryWipeDiskStatus(const Names& disks) = 0;
    virtual Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::AbortWipeDiskStatus>> AbortWipeDisk(const Names& disks) = 0;

    /// Generates new encryption keys for the whole cluster, and returns them without applying them. Keep the result
    /// secret, because these keys can decrypt the cluster's data. The function of the same name in
    /// provider/encryption/cluster_keys.h explains the arguments.
    virtual Welmo::Ref<Kor::Pexa::Host::ClusterKeys> GenerateClusterKeys(
        const Kor::Pexa::Host::EncryptionInfo& information, const std::string& operation) = 0;
    /// Starts converting all objects of the cluster to the current data key, and returns immediately. The task ends
    /// when all objects are converted. If a conversion to this key is already running, `task` replaces its previous
    /// task, which fails. A `timeoutSeconds` of 0 means no timeout.
    virtual void ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task) = 0;

    // The next functions put the whole host into maintenance mode, or take it out again. While one of them is running,
    // all others fail with the fault for concurrent decommissions.
    //
    // `specification` says what to do with the host's data. If it is null or contains no mode, the host agent's option
    // "PEXA.DefaultHostDecommissionMode" is used, except on a witness host or the only node of a cluster, which keeps
    // its data.
    //
    // `cluster` is the cluster to which this host belonged when the request arrived. If the host has left that cluster
    // meanwhile, the functions fail instead of evacuating its data.
    //
    // EnterMaintenanceMode() and ExitMaintenanceMode() end the task themselves.

    virtual void EnterMaintenanceMode(Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                                      Kor::Task* task) = 0;
    virtual void ExitMaintenanceMode(Kor::Task* task) = 0;
    /// Puts the host into maintenance mode. Unlike EnterMaintenanceMode(), throws InvalidArgument if the host is
    /// already in this mode. A `timeoutSeconds` of 0 means no timeout.
    virtual void EvacuateNode(Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                              int timeoutSeconds, Kor::Task* task) = 0;
    /// Takes the host out of maintenance mode. Throws InvalidArgument if the host isn't in this mode.
    virtual void RecommissionNode(Kor::Task* task) = 0;

    /// Returns how much data is left to resynchronize in the cluster, and one page of the objects that are being
    /// resynchronized. `filter` selects the page and the objects. It may be null.
    virtual Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> QuerySyncingPexaObjectsSummary(
        const Kor::Cluster::PexaSyncingObjectFilter* filter) = 0;

    /// Returns for each virtual machine which of the `members` are suitable hosts. `vms` contains the machines' uuids
    /// with their objects, and `sizes` the machines' sizes in bytes, in the same order. `splitPosition` is only used on
    /// a client of a stretched cluster: see SplitMembersByIndex().
    virtual Welmo::Ref<Kor::Pexa::Host::BlncStats> QueryPexaBlncStats(const Names& members,
                                                                      const Ardel::DataArray<Ardel::KeyAnyValue>& vms,
                                                                      const Ardel::DataArray<Ardel::KeyAnyValue>& sizes,
                                                                      int splitPosition) = 0;

    /// Returns one page of the objects that this host owns and that have this storage policy profile. PexaObjProfCache
    /// explains the arguments.
    virtual Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> GetAssociatedObjects(const std::string& profileId,
                                                                                          int generation, int start,
                                                                                          int limit) = 0;
    /// Returns the storage policy profile of each object, in the order of `uuids`.
    virtual Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>> GetAssociatedGavroProfile(
        const Names& uuids) = 0;

    // The next functions are about the clusters to which this host belongs. An empty `clusterUuid` means the host's
    // first cluster.

    /// Reads this host's status in the cluster. Leaves `status` unchanged if the host isn't in that cluster.
    virtual void QueryHostStatus(Welmo::Ref<Kor::Pexa::Host::ClusterStatus>& status, const std::string& clusterUuid)
        REQUIRES(theProviderLock) = 0;
    virtual void GetConfigGeneration(Welmo::Ref<Kor::Cluster::PexaConfigGeneration>& generation,
                                     const std::string& clusterUuid) = 0;
    virtual void UpdateConfigGeneration(const std::string& saldUuid, std::int64_t number, std::int64_t time,
                                        const std::string& clusterUuid) = 0;
    virtual bool IsLargeScaleClusterSupport() = 0;
    virtual void StartCleanupStaleQuilmEntries() = 0;

    // The next functions manage the network interfaces that carry storage traffic.

    /// The names of network interfaces, grouped by the type of traffic that they carry.
    using Nics = Ardel::DataArray<Ardel::KeyAnyValue>;
    virtual void RefreshPexaInfo(std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics) = 0;
    virtual void GetPexaNics(const std::string& trafficType, Welmo::Ref<Nics>& nics) = 0;
    virtual void RefreshPexaKelmnics(const std::string& name) = 0;
    virtual void SelectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics) = 0;
    virtual void DeselectPexaKelmnic(const std::string& name, const std::string& trafficType,
                                     Welmo::Ref<Nics>& nics) = 0;

    /// Applies the settings that `config` contains, and leaves all others unchanged. This can make the host join or
    /// leave a cluster. Ends the task itself. If the host must first leave its current mode, this function returns
    /// before the update has begun.
    virtual void Update(const Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, const NicConfigs& nics,
                        const Welmo::Ref<Kor::Task>& task) = 0;
    /// Reads this host's configuration. If `refresh` is true, reads the host's disks again instead of using cached
    /// data. If `extended` is true, `config` contains all settings, including secret keys.
    virtual void GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh, bool extended) = 0;
    /// Reads the current speed of the resynchronization. Leaves `info` unchanged if this host can't limit that speed.
    virtual void GetResyncIops(Welmo::Ref<Kor::Pexa::ResyncIopsInfo>& info) = 0;
    virtual void GetPexaMetricsConfig(Welmo::Ref<Kor::Pexa::MetricsConfig>& config) = 0;
    virtual void GetPexaRuntimeInfo(Welmo::Ref<Kor::Pexa::Host::PexaRuntimeInfo>& info) REQUIRES(theProviderLock) = 0;
    virtual bool IsPexaEnabled() = 0;
    virtual bool IsModeEnabled() = 0;

    /// Schedules an update of the storage policies of the datastores' metadata objects. Call this when the cluster's
    /// nodes, fault domains or default policies may have changed. If `checkWitness` is true, at most one host of the
    /// cluster does the work.
    virtual void TriggerMetadataObjectReconfigure(bool checkWitness) = 0;

    /// Creates a store for deduplicated data. Ends the task itself.
    virtual void CreateDedupStore(const std::string& dedupStoreUuid, Kor::Task* task) = 0;
};

/// Creates the provider of this process. Outside the management daemon, set `daemonMode` to false: the provider serves
/// calls, but doesn't react to changes on the host. Throws an exception if the storage kernel is unavailable.
void CreatePexaSystemKelmProvider(Welmo::Service::Logger* parentLogger, int accessUpdatePeriod, int refreshInterval,
                                  bool daemonMode,
                                  const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl,
                                  const PhonehomeFinder& findPhonehomeCallback,
                                  Welmo::Ref<PexaSystemProvider>& provider);

}  // namespace Hostsvc
