/*
 * Builds the host's PEXA provider out of many components and drives them through start, refresh
 * and stop. The constructor adds the components to one container in dependency order, because
 * later ones take references to earlier ones, and they share one kernel object, one state object
 * and one lock. Initialize starts the components and refreshes them for the first time. Refresh
 * rereads the kernel information and then refreshes them again, and a failed refresh queues its
 * own retry. Callbacks from the storage kernel library arrive through process-wide hooks, which
 * exist as long as the provider does.
 */
#include "provider/host_system/kelm_provider.h"

#include <unistd.h>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/application.h"
#include "platform/runtime/on_exit.h"
#include "provider/objects/namespace_reclaim.h"
#include "provider/objects/node_fitness.h"
#include "provider/resync/resync_monitor.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using KelmCtl::Pexa::PexaInfoDisk;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using PyCppArdel::OpIdOnStack;
using PyCppArdel::OpTracer;
using Welmo::Ref;
using Welmo::Service::Logger;

namespace {

// This is 20 seconds. Initialize sets it for the daemon's own process id, and only logs an error
// if that fails.
constexpr int kOpenDeviceTimeoutMillis = 20000;

/// Returns a function that queues disk jobs of the storage kernel. Each job runs under the operation id of the thread
/// that queued it.
std::function<void(std::function<void()>)> MakeDiskOpEnqueuer() {
    const auto queue = Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({"DiskOpJobQueue", 16, 2});
    // WithOpId must be called here and not inside the posted function. This line still runs on the
    // thread that queues the job, whereas the posted function runs on a thread of the pool, where
    // the operation id of the caller is no longer at hand.
    return [queue](const std::function<void()>& job) { queue->Post(Pexa::PyPexaCommonUtil::WithOpId(job)); };
}

// Runs in the constructor's initializer list, so the enqueuer is installed before any component
// receives the kernel object. Without daemon mode, no enqueuer is set. The destructor of Hooks
// resets the enqueuer in both cases.
Ref<KelmCtl::Pexa::PexaInfo> OpenKernel(bool daemonMode) {
    Ref<KelmCtl::Pexa::PexaInfo> info = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
    if (daemonMode) info->GetInfoDisk().SetDiskOpEnqueuer(MakeDiskOpEnqueuer());
    return info;
}

}  // namespace

// Reads members of a provider that is still being constructed, so the provider must initialize its
// hooks after _pexaInfo, _taskProgress and _announcements. The callbacks are static, so there is
// one set per process: a second provider would replace the callbacks of the first, and destroying
// either would clear them for both. The lambdas capture the components that they need instead of
// the provider.
PexaSystemKelmProvider::Hooks::Hooks(const PexaSystemKelmProvider& provider,
                                     const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl)
    : _pexaInfo(provider._pexaInfo) {
    PexaInfoDisk::diskOpProgFun = [progress = provider._taskProgress](const std::string& task, int count, int index,
                                                                      int percent) {
        progress->PostDiskOperation(task, count, index, percent);
    };
    HostCtl::Pexa::PexaInfo::taskProgFun = [progress = provider._taskProgress](const std::string& task,
                                                                               std::uint64_t start, int percent) {
        progress->PostTask(task, start, percent);
    };
    // The notification is handed to a work item, so the library code that calls this back doesn't
    // have to wait for it or run it within its own call.
    KelmCtl::Pexa::PexaInfoBase::syncConfigurationCallback = [announcements = provider._announcements] {
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
            [announcements] { announcements->NotifyConfigUpdate("syncConfig"); });
    };
    HostCtl::Pexa::PexaInfo::serviceControlCallback = serviceControl;
    HostCtl::Pexa::PexaInfo::getOpIdCallback = &OpIdOnStack::GetOpId;
}

PexaSystemKelmProvider::Hooks::~Hooks() {
    PexaInfoDisk::diskOpProgFun = nullptr;
    HostCtl::Pexa::PexaInfo::taskProgFun = nullptr;
    KelmCtl::Pexa::PexaInfoBase::syncConfigurationCallback = nullptr;
    HostCtl::Pexa::PexaInfo::serviceControlCallback = nullptr;
    HostCtl::Pexa::PexaInfo::getOpIdCallback = nullptr;
    // A destructor must not throw exceptions. OnExit only logs them.
    const Welmo::OnExit last([this] { _pexaInfo->GetInfoDisk().SetDiskOpEnqueuer(nullptr); });
    // Local objects are destroyed in reverse order, so this one runs first and the one above it
    // runs last. That undoes the setup backwards: OpenKernel sets the enqueuer before MakeBackend
    // sets the wipe callback. If one call throws, the other still runs.
    const Welmo::OnExit second([this] { _pexaInfo->GetInfoDisk().SetWipeStoragePoolDisksCallback(nullptr); });
}

// C++ initializes members in the order of their declaration in the class, not in the order of this
// list, so both must agree when a component is added or moved. Some dependencies are hidden in
// helpers: MakeBackend needs _wipes, MakeDiskChanges needs _state, _taskProgress and
// _metadataObjects, and AddSettings needs _snapSvcTransport. DiskWipes is built before the backend
// exists, so its check looks up the manager at each call instead of capturing it.
PexaSystemKelmProvider::PexaSystemKelmProvider(
    const Ref<Logger>& logger, int accessUpdatePeriod, int refreshInterval, bool daemonMode,
    const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl,
    const PhonehomeFinder& findPhonehomeCallback)
    : _logger(logger),
      _accessUpdatePeriod(accessUpdatePeriod),
      _lock(Welmo::System::SystemFactory::CreateLockable()),
      _pexaInfo(OpenKernel(daemonMode)),
      _wipes(_components.Add<DiskWipes>(
          _pexaInfo, [](const auto& disks) { Pexasvc::GetPexaManagerImpl()->CheckNotReserved(disks); }, daemonMode,
          logger)),
      _backend(MakeBackend()),
      _notifications(_components.Add<NotificationList>(logger)),
      _throttledNotifyQueue(_components.Add<ThrottledNotifyQueue>(logger)),
      _state(_components.Add<HostState>(_lock, logger, _pexaInfo, _backend)),
      _datastoreRefresh(_components.Add<DatastoreRefresh>(_state, _throttledNotifyQueue, logger, refreshInterval)),
      _capacity(_components.Add<PexaCapacity::Trackers>(logger)),
      _clusterQueries(_components.Add<ClusterQueries>(_lock, _pexaInfo, logger)),
      _staleEntries(_components.Add<StaleEntries>(_lock, _pexaInfo, logger)),
      _announcements(_components.Add<Announcements>(
          _lock, _state, _clusterQueries, [stale = _staleEntries] { stale->StartCleanupStaleQuilmEntries(); },
          _notifications, logger)),
      _network(_components.Add<Network>(_lock, _pexaInfo, _backend, _state, _announcements, _notifications, logger)),
      _metadataObjects(_components.Add<MetadataObjects>(_pexaInfo, logger)),
      _decommissioning(_components.Add<DiskDecommission>(logger)),
      _taskProgress(new TaskProgress(logger)),
      _diskGroups(
          _components.Add<DiskGroups>(_lock, _decommissioning, MakeDiskChanges(), _wipes, _pexaInfo, _backend, logger)),
      _storagePool(_components.Add<StoragePool>(_decommissioning, MakeDiskChanges(), _wipes, _diskGroups, _pexaInfo,
                                                _backend, logger)),
      _hostKey(_components.Add<HostKey>(_lock, _pexaInfo, _state, logger)),
      _claims(_components.Add<Claims>(
          _pexaInfo, _backend, _state, _datastoreRefresh, [keys = _hostKey] { return keys->CheckAndLoadKeys(); },
          logger)),
      _encryption(_components.Add<EncryptionUpdate>(_lock, _pexaInfo, _backend, _state, _datastoreRefresh, _capacity,
                                                    _claims, _hostKey, logger)),
      _rebuild(_components.Add<DiskRebuild>(
          DiskRebuild::Parts{.diskGroups = _diskGroups,
                             .wipes = _wipes,
                             .state = _state,
                             .kernel = _pexaInfo,
                             .backend = _backend,
                             .datastore = _datastoreRefresh,
                             .refresh =
                                 [this] {
                                     // Refresh expects its caller to hold the lock, so the rebuild
                                     // must call this function without relying on the lock being
                                     // taken already. The function has a plain pointer to the
                                     // provider and must not run after the provider is destroyed.
                                     const ProviderGuard guard(_lock);
                                     Refresh();
                                 },
                             .loadKeys = [keys = _hostKey] { return keys->CheckAndLoadKeys(); }},
          logger)),
      _objectConversions(_components.Add<ObjectConversions>(_lock, _pexaInfo, logger)),
      _objectProfiles(_components.Add<PexaObjProfCache>(logger)),
      _dedupStores(_components.Add<DedupStores>(_pexaInfo, logger)),
      _snapSvcTransport(_components.Add<PexaService::SnapSvcDltTransport>(_pexaInfo, logger)),
      _settings(AddSettings()),
      _configReader(AddConfigReader()),
      _hostDecommission(_components.Add<HostDecommission>(_lock, _pexaInfo, _state, _clusterQueries, _taskProgress,
                                                          _datastoreRefresh, logger)),
      _maintenanceMode(_components.Add<MaintenanceMode>(_hostDecommission, _announcements, _taskProgress,
                                                        findPhonehomeCallback, logger)),
      _syncingObjects(_components.Add<PexaResync::SyncingObjectsSummary>()),
      _balanceStatistics(_components.Add<BalanceStatistics>(_pexaInfo, _clusterQueries,
                                                            _components.Add<ReadLocality>(_pexaInfo, logger), logger)),
      _configUpdate(AddConfigUpdate(AddClusterComponents())),
      _hooks(*this, serviceControl) {
    // Set here because the two components need each other: DatastoreRefresh takes the state in its
    // constructor, so the state can get its handler only once both exist.
    _state->SetStaleHandler([refresh = _datastoreRefresh] { refresh->QueueLater(); });
}

// Connects the backend to the same kernel object that the components use. The manager is fetched
// only after the plugin has been initialized with that object. If the initialization fails, the
// process panics, because the components below can't be built without a backend.
Ref<Pexasvc::PexaManagerImpl> PexaSystemKelmProvider::MakeBackend() const {
    _pexaInfo->GetInfoDisk().SetWipeStoragePoolDisksCallback(
        [wipes = _wipes](const PexaInfoDisk::Luns& disks, const HostCtl::Pexa::TaskProgressCbData& data) {
            wipes->WipeStoragePoolDisks(disks, data);
        });
    if (!Pexasvc::InitPexaPluginMgr(_pexaInfo)) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to initialize PEXA plugin");
        Welmo::Panic("NOT_REACHED %s:%d \n", __FILE__, __LINE__);
    }
    return Pexasvc::GetPexaManagerImpl();
}

// Called once for the disk groups and once for the storage pool. Each gets its own DiskChanges,
// but both refer to the same state, task progress and metadata objects.
DiskChanges PexaSystemKelmProvider::MakeDiskChanges() const {
    return {_state, _taskProgress, [objects = _metadataObjects] { objects->TriggerMetadataObjectReconfigure(false); }};
}

// Adds the components that follow the cluster's membership and directory. Only Membership is
// returned, since ConfigUpdate, ClientMode and HostUpdate need it. The others are reachable
// through the container or through the components that refer to them.
Ref<Membership> PexaSystemKelmProvider::AddClusterComponents() {
    using PexaDatastoreCapability::DatastoreCapabilityHelper;
    const auto capability =
        _components.Add<DatastoreCapabilityHelper>(_logger, [kernel = _pexaInfo](const PEXAUUID& cluster) {
            // The node type is checked at each call, not once at construction, because it can
            // change while the provider runs. Nodes of another type publish no capability entry.
            if (kernel->GetNodeType() != DATA_NODE) return;
            PexaUtil::PublishQuilmDsCapEntry(cluster, kernel->GetInfoDatastore().CalcLocalDatastoreCapability());
        });
    const auto capacityEvents = _components.Add<CapacityEvents>(
        _lock, _pexaInfo, _state, _capacity, _datastoreRefresh,
        [disks = _decommissioning] { return disks->IsActive(); }, _logger);
    const auto fitness = _components.Add<NodeFitness>(_pexaInfo, _logger);
    const auto subscriptions = _components.Add<DirectorySubscriptions>(
        _lock, _pexaInfo, _state, _decommissioning, _announcements, capacityEvents, _capacity, capability,
        DirectorySubscriptions::Handlers{
            .nodeDecommission =
                [host = _hostDecommission](const EntryEvent& event) { host->PostNodeDecommEntryUpdate(event); },
            .clusterShape =
                [objects = _metadataObjects] {
                    // Runs as a work item, so the delivery of directory events doesn't wait for
                    // the reconfiguration. It passes true, unlike the function in MakeDiskChanges,
                    // which passes false.
                    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
                        [objects] { objects->TriggerMetadataObjectReconfigure(true); });
                },
            .localObject = [fitness](const EntryEvent& event) { fitness->PostLocalObjectUpdate(event); }},
        _logger);
    const auto resyncMonitor = _components.Add<PexaResync::PexaHostResyncMonitor>(_pexaInfo, _logger);
    // The result is dropped because no other component refers to it. It still has to be added,
    // since the container is what starts, refreshes and stops it.
    _components.Add<NamespaceReclaimController>(_state, _pexaInfo, _logger);
    return _components.Add<Membership>(
        _lock, _pexaInfo, _state, subscriptions, _announcements,
        [host = _hostDecommission] { host->RestoreDecommissionState(); },
        [resyncMonitor] { resyncMonitor->RefreshLocked(); }, _logger);
}

// Collects the components that handle individual settings, so that ConfigReader, ClientMode and
// HostUpdate can share them. The snapshot transport isn't created here, but is the existing
// component, so _snapSvcTransport must be initialized before _settings.
Settings PexaSystemKelmProvider::AddSettings() {
    const auto agents = _components.Add<UnicastAgents>(_pexaInfo, _logger);
    return {.features = _components.Add<FeatureSettings>(_pexaInfo, _state, _logger),
            .datastores = _components.Add<DatastoreSettings>(_pexaInfo, _state, _datastoreRefresh, _logger),
            .unicastPeers = _components.Add<UnicastPeers>(_pexaInfo, agents, _logger),
            .siteAffinities = _components.Add<SiteAffinities>(_pexaInfo, _logger),
            .transitEncryption = _components.Add<TransitEncryption>(_pexaInfo, _logger),
            .snapshotTransport = _snapSvcTransport};
}

Ref<ConfigReader> PexaSystemKelmProvider::AddConfigReader() {
    // The encryption settings are passed as a function, so each call asks the backend for them and
    // sees changes made after construction.
    const ConfigReader::Parts parts{.state = _state, .settings = _settings, .readEncryption = [backend = _backend] {
                                        return ToEncryptionInfo(backend->GetEncryptionInfo(false));
                                    }};
    return _components.Add<ConfigReader>(_lock, _pexaInfo, _backend, parts, _logger);
}

Ref<ConfigUpdate> PexaSystemKelmProvider::AddConfigUpdate(const Ref<Membership>& membership) {
    // ReadLocality has no member of its own. It is added within the initializer of
    // _balanceStatistics and is looked up here by its type, so _balanceStatistics must be
    // initialized before _configUpdate.
    const auto client =
        _components.Add<ClientMode>(_lock, _pexaInfo, membership, _network,
                                    Ref<ReadLocality>(&_components.Get<ReadLocality>()), _settings, _logger);
    // Created with new and not added to _components, so the container doesn't start, refresh or
    // stop it. ConfigUpdate receives it as a helper.
    const Ref<HostUpdate> host(new HostUpdate(_pexaInfo, _datastoreRefresh, _encryption, _objectConversions,
                                              _objectProfiles, membership, _network, _settings, _logger));
    return _components.Add<ConfigUpdate>(_lock, _pexaInfo, _state, _datastoreRefresh, _announcements, membership,
                                         client, host, _logger);
}

PexaSystemKelmProvider::~PexaSystemKelmProvider() {
    // Stops the components while all members still exist. An owner may have called Stop before, so
    // Stop must tolerate being called twice.
    PexaSystemKelmProvider::Stop();
    _logger->Log(Welmo::LEVEL_WARNING, "PexaSystemKelmProvider destructed");
}

void PexaSystemKelmProvider::Stop() {
    {
        // A refresh that fails requests its retry while it holds the lock. Taking the lock first
        // means that such a request has already been made when the next line cancels it.
        const ProviderGuard guard(_lock);  // waits for a refresh that is still running
        _nextRefresh.Stop();
    }
    // Called after the lock is released. A component that waits here for a thread which itself
    // needs the lock would otherwise deadlock. The retry is stopped beforehand so that it can't
    // refresh stopped components.
    _components.Stop(*_logger);
}

// A PexaCtlException becomes a SystemError fault for the caller, and other exceptions pass through
// unchanged. If the refresh fails, a retry is already queued when this method throws, so the
// provider can still recover later. If StartLocked fails, no retry is queued.
void PexaSystemKelmProvider::Initialize() {
    const OpTracer tracer("InitPexaSystemKelmProvider", _logger.Get());
    try {
        PexaUtil::SetOpenDeviceTimeout(getpid(), kOpenDeviceTimeoutMillis);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to set OpenDeviceTimeout %1", e);
    }
    try {
        const ProviderGuard guard(_lock);
        _components.StartLocked();
        // The first refresh differs from later ones: it resets the disk option instead of calling
        // OnPexaSystemRefresh, and it doesn't reread the kernel information.
        RefreshComponentsLocked(&PexaUtil::ResetMatchInUseDiskOption);
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to initialize PexaSystemKelmProvider: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

// The caller must hold the lock. If the kernel information can't be reread, this is only logged,
// and the components are refreshed with what the kernel object holds. A failure of the components,
// however, reaches the caller.
void PexaSystemKelmProvider::Refresh() {
    {
        const OpTracer tracer("PexaSystemKelmProvider::Refresh", _logger.Get());
        try {
            _pexaInfo->Refresh();
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to refresh PEXA info %1", e);
        }
    }
    RefreshComponentsLocked(&PexaUtil::OnPexaSystemRefresh);
}

// Runs the given preparation and then refreshes the components, with the lock held by the caller.
// An exception from either step queues a retry.
void PexaSystemKelmProvider::RefreshComponentsLocked(void (*beforehand)()) {
    try {
        beforehand();
        _components.RefreshLocked();
    } catch (...) {
        // The retry holds a reference, so the provider stays alive until the retry has run or is
        // cancelled by Stop. It runs the full Refresh, even if the failure came from Initialize.
        // If it fails too, it comes through here again and requests the next one, so retries go on
        // until one succeeds.
        _nextRefresh.Request([self = Ref<PexaSystemKelmProvider>(this)] {
            const ProviderGuard guard(self->_lock);
            self->Refresh();
        });
        // The retry doesn't hide the failure: the caller still learns of it, and Initialize, for
        // example, turns a PexaCtlException into a fault.
        throw;
    }
}

// Replaces whatever the caller's reference held with a new option. The value is the period given
// to the constructor, which is stored as a boxed long.
void PexaSystemKelmProvider::GetAccessUpdatePeriodOption(Ref<Kor::Option::OptionValue>& option) const {
    option = new Kor::Option::OptionValue;
    option->key = "PEXA.AccessUpdatePeriod";
    option->value = new Ardel::Primitive<long>(_accessUpdatePeriod);
}

// Only constructs the provider, which already opens the kernel object and installs the hooks.
// Starting the components is left to Initialize. If the constructor throws, the caller's reference
// keeps its earlier value.
void CreatePexaSystemKelmProvider(Logger* parentLogger, int accessUpdatePeriod, int refreshInterval, bool daemonMode,
                                  const std::function<void(HostCtl::Pexa::ServiceControlAction)>& serviceControl,
                                  const PhonehomeFinder& findPhonehomeCallback, Ref<PexaSystemProvider>& provider) {
    parentLogger->Log(Welmo::LEVEL_INFO, "CreatePexaSystemKelmProvider instantiating kelmkernel provider");
    provider = new PexaSystemKelmProvider(Logger::CreateLogger(parentLogger, "PexaSystemProvider"), accessUpdatePeriod,
                                          refreshInterval, daemonMode, serviceControl, findPhonehomeCallback);
}

}  // namespace Hostsvc
