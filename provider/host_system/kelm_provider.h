/*
 * Gives callers one entry point to the storage functions of a host: a call arrives at an inline
 * method and goes straight on to a component, and results come back through reference parameters,
 * return values or the task. Methods marked REQUIRES(theProviderLock) expect that the caller
 * already holds the lock, and the forwarding methods don't take it on the caller's behalf. The
 * components are fields that are built in the order of their declaration and released in the
 * reverse order, so the order of the fields matters. The tests call Initialize() after
 * construction and Stop() before they release the provider.
 */
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/agent_connection/task_progress.h"
#include "provider/cluster/stale_entries.h"
#include "provider/config/dedup_store.h"
#include "provider/config/read_config.h"
#include "provider/config/update.h"
#include "provider/decommission/maintenance_mode.h"
#include "provider/disks/claims.h"
#include "provider/disks/disk_groups.h"
#include "provider/disks/rebuild.h"
#include "provider/disks/storage_pool.h"
#include "provider/encryption/cluster_keys.h"
#include "provider/encryption/host_key.h"
#include "provider/encryption/object_conversion.h"
#include "provider/encryption/update.h"
#include "provider/host_state/announcements.h"
#include "provider/host_state/capacity_events.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_system/components.h"
#include "provider/host_system/provider.h"
#include "provider/objects/balance_statistics.h"
#include "provider/objects/metadata_objects.h"
#include "provider/objects/policy_cache.h"
#include "provider/resync/summary.h"
#include "provider/snapshots/snapshot_transport.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Implements the provider on this host's storage kernel. Creates one component for each area, such as disks or the
/// network, and forwards each call to one of them. A failed refresh is repeated every 30 s until it succeeds.
class PexaSystemKelmProvider : public PexaSystemProvider, public Welmo::ObjectImpl {
public:
    // `accessUpdatePeriod` and `refreshInterval` are neighbors of the same type, so the compiler
    // accepts them in the wrong order. The tests, for example, pass 60 and then 30.
    PexaSystemKelmProvider(const Welmo::Ref<Welmo::Service::Logger>& logger, int accessUpdatePeriod,
                           int refreshInterval, bool daemonMode,
                           const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl,
                           const PhonehomeFinder& findPhonehomeCallback);
    // After the body of the destructor, C++ destroys the fields from the last one to the first:
    // `_nextRefresh`, then `_hooks`, then the references to the components, and the lock and the
    // logger near the end.
    ~PexaSystemKelmProvider() override;

    // Lock() returns with the lock held, and Unlock() releases a lock that it didn't take itself.
    // Clang's thread safety analysis checks each function on its own, so it is switched off for
    // these two bodies. The caller must pair the calls.
    void Lock(Welmo::System::Place place) override NO_THREAD_SAFETY_ANALYSIS { _lock->Lock(place); }
    void Unlock() override NO_THREAD_SAFETY_ANALYSIS { _lock->Unlock(); }
    bool IsHeld() const override { return _lock->IsHeld(); }

    void Initialize() override;
    // The caller must hold the provider lock during the whole call. The tests do this by creating
    // a ProviderGuard in a block of its own, so that the lock is released again before they wait
    // for the results.
    void Refresh() override REQUIRES(theProviderLock);
    void Stop() override;

    void QueueThrottledNotify(const std::string& tag, const std::function<void()>& callback,
                              int intervalSeconds) override {
        _throttledNotifyQueue->Enqueue(tag, callback, intervalSeconds);
    }
    void RefreshPexaDatastore() override { _datastoreRefresh->RefreshPexaDatastore(); }
    void RefreshPexaDatastoreNoConfig() override { _datastoreRefresh->RefreshPexaDatastoreNoConfig(); }

    // The disk calls from here to AbortWipeDisk() are shared by five components: `_diskGroups`,
    // `_storagePool`, `_claims`, `_rebuild` and `_wipes`. To change how a call behaves, first look
    // up here which of them gets it, because neighboring methods can end in different components.
    void QueryDisksForPexa(const Names* names, Welmo::Ref<Pexasvc::DiskResults>& results) override {
        _diskGroups->QueryDisksForPexa(names, results);
    }
    void AddDisks(Disks* disks, Kor::Task* task, Result& result) override {
        _diskGroups->AddDisks(disks, task, result);
    }
    void InitializeDisks(Mappings* mappings, const Welmo::Optional<std::uint8_t>& formatMode, Kor::Task* task,
                         Result& result) override {
        _diskGroups->InitializeDisks(mappings, formatMode, task, result);
    }
    void AddEligibleDisks(Kor::Task* task) override { _diskGroups->AddEligibleDisks(task); }
    void RemoveDisk(Disks* disks, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                    int timeoutSeconds, Kor::Task* task, Result& result) override {
        // Removing a disk concerns two components. `_rebuild` must drop what it remembers about
        // existing groups before `_diskGroups` starts the removal; in the other order, it would
        // still have the old groups while the disks are being removed. RemoveDiskMapping() keeps
        // the same order.
        _rebuild->ForgetExistingGroups();
        _diskGroups->RemoveDisk(disks, specification, cluster, timeoutSeconds, task, result);
    }
    void RemoveDiskMapping(Mappings* mappings, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                           const std::string& reason, int timeoutSeconds, Kor::Task* task, Result& result) override {
        _rebuild->ForgetExistingGroups();
        _diskGroups->RemoveDiskMapping(mappings, specification, cluster, reason, timeoutSeconds, task, result);
    }
    void UnmountDiskMapping(Mappings* mappings, Kor::Task* task, Result& result) override {
        _diskGroups->UnmountDiskMapping(mappings, task, result);
    }
    // Unlike the two removals above, the unmount calls leave the groups that `_rebuild` remembers
    // alone. Note also that `timeoutSeconds` comes before `reason` here, but after it in
    // RemoveDiskMapping().
    void UnmountDiskMappingEx(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                              const RequestCluster& cluster, int timeoutSeconds, const std::string& reason,
                              Kor::Task* task, Result& result) override {
        _diskGroups->UnmountDiskMappingEx(mappings, specification, cluster, timeoutSeconds, reason, task, result);
    }
    void UpdateCapacityFlashStatusForDisks(const Names* names, bool isCapacityFlash) override {
        _diskGroups->UpdateCapacityFlashStatusForDisks(names, isCapacityFlash);
    }
    void AddCapacityFlashTagForDisk(const std::string& name) override { _diskGroups->AddCapacityFlashTagForDisk(name); }
    void RemoveCapacityFlashTagForDisk(const std::string& name) override {
        _diskGroups->RemoveCapacityFlashTagForDisk(name);
    }

    void AddStoragePoolDisk(Kor::Pexa::Host::AddStoragePoolDiskSpec* specification, Kor::Task* task,
                            Result& result) override {
        _storagePool->AddStoragePoolDisk(specification, task, result);
    }
    void DeleteStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification, const RequestCluster& cluster,
                               int timeoutSeconds, Kor::Task* task, Result& result) override {
        _storagePool->DeleteStoragePoolDisk(specification, cluster, timeoutSeconds, task, result);
    }
    void UnmountStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                const RequestCluster& cluster, bool force, const std::string& reason, Kor::Task* task,
                                Result& result) override {
        _storagePool->UnmountStoragePoolDisk(specification, cluster, force, reason, task, result);
    }
    // `mode` and `reason` are both strings, so a swap would compile. They must be passed on in the
    // order in which they arrive.
    void UnmountStoragePoolDisksByName(const Names& names, const RequestCluster& cluster, bool force,
                                       const std::string& mode, const std::string& reason, Kor::Task* task) override {
        _storagePool->UnmountStoragePoolDisksByName(names, cluster, force, mode, reason, task);
    }
    void UpdateStoragePoolDisk(const Kor::Pexa::Host::UpdateStoragePoolDiskSpec& specification) override {
        _storagePool->UpdateStoragePoolDisk(specification);
    }
    void QueryStoragePoolDisks(Ardel::DataArray<Kor::Pexa::Host::StoragePoolDiskInfo>& infos) override {
        _storagePool->QueryStoragePoolDisks(infos);
    }
    void HandleStorageEvent() override { _claims->HandleStorageEvent(); }
    // `ssd`, `uuid` and `trim` are three strings in a row, and `objectAction` and `reason` are
    // strings too. The compiler can't notice if two of them are exchanged, so compare the order
    // with that of the component when you change either side.
    void RebuildDiskGroup(const std::string& objectAction, const RequestCluster& cluster, const std::string& ssd,
                          const std::string& uuid, const std::string& trim, Kor::Task* task,
                          const std::string& reason) override {
        _rebuild->RebuildDiskGroup(objectAction, cluster, ssd, uuid, trim, task, reason);
    }
    void TrimPexaDisks(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option,
                       Kor::Task* task) override {
        _rebuild->TrimPexaDisks(specification, option, task);
    }
    void IssueWipeDisk(const Names& disks, Kor::Task* task) override { _wipes->IssueWipeDisk(disks, task); }
    Welmo::Ref<DiskWipes::Statuses> QueryWipeDiskStatus(const Names& disks) override {
        return _wipes->QueryWipeDiskStatus(disks);
    }
    Welmo::Ref<DiskWipes::AbortStatuses> AbortWipeDisk(const Names& disks) override {
        return _wipes->AbortWipeDisk(disks);
    }

    Welmo::Ref<Kor::Pexa::Host::ClusterKeys> GenerateClusterKeys(const Kor::Pexa::Host::EncryptionInfo& information,
                                                                 const std::string& operation) override {
        // The namespace must be written out: inside the class, the plain name finds this method,
        // which hides the free function of the same name, and the call with four arguments
        // wouldn't compile.
        return Hostsvc::GenerateClusterKeys(*_pexaInfo, information, operation, *_logger);
    }
    void ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task) override {
        _objectConversions->ConvertObjectsForEncryption(timeoutSeconds, task);
    }

    // The call can last as long as the evacuation, so the tests run it on a thread of its own and
    // watch the task meanwhile. The outcome is reported through the task: the tests never set its
    // final state after this call, in contrast to EvacuateNode().
    void EnterMaintenanceMode(Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                              Kor::Task* task) override {
        _maintenanceMode->EnterMaintenanceMode(specification, cluster, task);
    }
    void ExitMaintenanceMode(Kor::Task* task) override { _maintenanceMode->ExitMaintenanceMode(task); }
    // Goes to another component than EnterMaintenanceMode(), and has a time limit. It reports a
    // failure by throwing a method fault and leaves it to the caller to end the task, as the
    // helper Evacuate() in the tests shows. There, a limit of 5 ends the call after 5 s, while 0
    // lets an evacuation of 100 s finish.
    void EvacuateNode(Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster, int timeoutSeconds,
                      Kor::Task* task) override {
        _hostDecommission->EvacuateNode(specification, cluster, timeoutSeconds, task);
    }
    // Accepts a null task. If the host isn't in maintenance mode, the tests expect an
    // InvalidArgument fault, whereas ExitMaintenanceMode() succeeds in that case.
    void RecommissionNode(Kor::Task* task) override { _hostDecommission->RecommissionNode(task); }

    Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> QuerySyncingPexaObjectsSummary(
        const Kor::Cluster::PexaSyncingObjectFilter* filter) override {
        return _syncingObjects->QuerySyncingPexaObjectsSummary(filter);
    }
    // `vms` and `sizes` have the same type, so exchanging them would compile and give wrong
    // statistics without an error.
    Welmo::Ref<Kor::Pexa::Host::BlncStats> QueryPexaBlncStats(const Names& members, const BalanceStatistics::Pairs& vms,
                                                              const BalanceStatistics::Pairs& sizes,
                                                              int splitPosition) override {
        return _balanceStatistics->QueryPexaBlncStats(members, vms, sizes, splitPosition);
    }

    // `generation`, `start` and `limit` are three integers in a row. Keep their order when you
    // change the signature, because a swap wouldn't be reported by the compiler.
    Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> GetAssociatedObjects(const std::string& profileId,
                                                                                  int generation, int start,
                                                                                  int limit) override {
        return _objectProfiles->GetAssociatedObjects(profileId, generation, start, limit);
    }
    Welmo::Ref<PexaObjProfCache::Infos> GetAssociatedGavroProfile(const Names& uuids) override {
        return _objectProfiles->GetAssociatedGavroProfile(uuids);
    }

    // Needs the provider lock, as GetPexaRuntimeInfo() does, which uses the same component. The
    // other calls to `_clusterQueries` in this class don't ask for it, so don't move work between
    // the two kinds without checking the lock.
    void QueryHostStatus(Welmo::Ref<Kor::Pexa::Host::ClusterStatus>& status, const std::string& clusterUuid) override
        REQUIRES(theProviderLock) {
        _clusterQueries->QueryHostStatus(status, clusterUuid);
    }
    void GetConfigGeneration(Welmo::Ref<Kor::Cluster::PexaConfigGeneration>& generation,
                             const std::string& clusterUuid) override {
        _clusterQueries->GetConfigGeneration(generation, clusterUuid);
    }
    // `number` and `time` are both 64-bit integers, so the order of the arguments is the one thing
    // that tells them apart.
    void UpdateConfigGeneration(const std::string& saldUuid, std::int64_t number, std::int64_t time,
                                const std::string& clusterUuid) override {
        _clusterQueries->UpdateConfigGeneration(saldUuid, number, time, clusterUuid);
    }
    bool IsLargeScaleClusterSupport() override { return _clusterQueries->IsLargeScaleClusterSupport(); }
    void StartCleanupStaleQuilmEntries() override { _staleEntries->StartCleanupStaleQuilmEntries(); }

    void RefreshPexaInfo(std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics) override {
        _network->RefreshPexaInfo(nics);
    }
    void GetPexaNics(const std::string& trafficType, Welmo::Ref<Nics>& nics) override {
        _network->GetPexaNics(trafficType, nics);
    }
    void RefreshPexaKelmnics(const std::string& name) override { _network->RefreshPexaKelmnics(name); }
    void SelectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics) override {
        _network->SelectPexaKelmnic(name, trafficType, nics);
    }
    void DeselectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics) override {
        _network->DeselectPexaKelmnic(name, trafficType, nics);
    }

    // The braces combine the three arguments into the one request object that the component takes.
    // Their order must match the order of its members.
    void Update(const Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, const NicConfigs& nics,
                const Welmo::Ref<Kor::Task>& task) override {
        _configUpdate->Update({config, nics, task});
    }
    void GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh, bool extended) override {
        _configReader->GetConfig(config, refresh, extended);
    }
    void GetResyncIops(Welmo::Ref<Kor::Pexa::ResyncIopsInfo>& info) override { _configReader->GetResyncIops(info); }
    void GetPexaMetricsConfig(Welmo::Ref<Kor::Pexa::MetricsConfig>& config) override {
        _configReader->GetPexaMetricsConfig(config);
    }
    void GetPexaRuntimeInfo(Welmo::Ref<Kor::Pexa::Host::PexaRuntimeInfo>& info) override REQUIRES(theProviderLock) {
        _clusterQueries->GetPexaRuntimeInfo(info);
    }
    bool IsPexaEnabled() override { return _state->IsPexaEnabled(); }
    bool IsModeEnabled() override { return _state->IsModeEnabled(); }

    void CreateDedupStore(const std::string& dedupStoreUuid, Kor::Task* task) override {
        _dedupStores->Create(dedupStoreUuid, task);
    }

    void TriggerMetadataObjectReconfigure(bool checkWitness) override {
        _metadataObjects->TriggerMetadataObjectReconfigure(checkWitness);
    }

    /// Sets `option` to the host agent's option "PEXA.AccessUpdatePeriod". Its value is the number of seconds that was
    /// passed to the constructor.
    void GetAccessUpdatePeriodOption(Welmo::Ref<Kor::Option::OptionValue>& option) const;

    // Lets callers reach components that have no forwarding method here. The tests, for example,
    // join a cluster through Get<Membership>(). The returned reference is valid as long as the
    // provider exists.
    const Components& GetComponents() const { return _components; }

private:
    /// Registers the callbacks through which the storage kernel calls the provider. The destructor removes all of the
    /// kernel's callbacks, including those that OpenKernel() and MakeBackend() have registered.
    class Hooks {
    public:
        Hooks(const PexaSystemKelmProvider& provider,
              const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl);
        ~Hooks();
        // A copy would have a destructor too, and the first of the two to be destroyed would
        // remove the kernel's callbacks while the other one still relies on them.
        Hooks(const Hooks&) = delete;
        Hooks& operator=(const Hooks&) = delete;

    private:
        const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _pexaInfo;
    };

    /// Creates the process's only storage backend. Registers a callback with the kernel first: if the kernel refuses
    /// it, no backend exists yet, and the provider can be created again later.
    Welmo::Ref<Pexasvc::PexaManagerImpl> MakeBackend() const;
    /// Returns the object through which components change this host's disks. After each change, it also does the work
    /// that must follow, such as updating caches.
    DiskChanges MakeDiskChanges() const;
    // Returns the membership, which is what AddConfigUpdate() takes. The class has no field for
    // it, so later users get it from GetComponents().
    Welmo::Ref<Membership> AddClusterComponents();
    Settings AddSettings();
    Welmo::Ref<ConfigReader> AddConfigReader();
    Welmo::Ref<ConfigUpdate> AddConfigUpdate(const Welmo::Ref<Membership>& membership);
    // `beforehand` is a plain function pointer, so a lambda with captures can't be passed. The
    // suffix of the name and the annotation say the same: the caller holds the provider lock.
    void RefreshComponentsLocked(void (*beforehand)()) REQUIRES(theProviderLock);

    // For the references below, const means that the field keeps pointing to the same object. The
    // object itself can still change, which is why const methods of this class may call components
    // that modify their state.
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const int _accessUpdatePeriod;
    /// The provider lock. It is created first, and shared with the components whose state it guards, because they may
    /// exist longer than the provider.
    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _pexaInfo;
    // Must stay above the fields of the components. Members are constructed in the order of
    // declaration, whatever the order in the constructor's initializer list, so only initializers
    // below this line can use it.
    Components _components;
    const Welmo::Ref<DiskWipes> _wipes;
    // A const field gets its value in the initializer list, when the fields below don't exist yet.
    // MakeBackend() may therefore use the logger, the lock and the other fields above, but nothing
    // that is declared further down.
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Welmo::Ref<NotificationList> _notifications;
    const Welmo::Ref<ThrottledNotifyQueue> _throttledNotifyQueue;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<ClusterQueries> _clusterQueries;
    const Welmo::Ref<StaleEntries> _staleEntries;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<Network> _network;
    const Welmo::Ref<MetadataObjects> _metadataObjects;
    const Welmo::Ref<DiskDecommission> _decommissioning;
    const Welmo::Ref<TaskProgress> _taskProgress;
    const Welmo::Ref<DiskGroups> _diskGroups;
    const Welmo::Ref<StoragePool> _storagePool;
    const Welmo::Ref<HostKey> _hostKey;
    const Welmo::Ref<Claims> _claims;
    const Welmo::Ref<EncryptionUpdate> _encryption;
    const Welmo::Ref<DiskRebuild> _rebuild;
    const Welmo::Ref<ObjectConversions> _objectConversions;
    const Welmo::Ref<PexaObjProfCache> _objectProfiles;
    const Welmo::Ref<DedupStores> _dedupStores;
    const Welmo::Ref<PexaService::SnapSvcDltTransport> _snapSvcTransport;
    const Settings _settings;
    const Welmo::Ref<ConfigReader> _configReader;
    const Welmo::Ref<HostDecommission> _hostDecommission;
    const Welmo::Ref<MaintenanceMode> _maintenanceMode;
    const Welmo::Ref<PexaResync::SyncingObjectsSummary> _syncingObjects;
    const Welmo::Ref<BalanceStatistics> _balanceStatistics;
    const Welmo::Ref<ConfigUpdate> _configUpdate;
    // Declared after the components, so it is created when they exist and destroyed before their
    // references are released. If it were moved up, the kernel could still call the provider while
    // its components are already being released.
    const Hooks _hooks;
    // Not const, because work is scheduled on it later. As the last field, it is destroyed first,
    // at a time when all the other fields still exist.
    DelayedWork _nextRefresh{30s};
};

}  // namespace Hostsvc
