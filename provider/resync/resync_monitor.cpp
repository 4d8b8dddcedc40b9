#include "provider/resync/resync_monitor.h"

#include "platform/directory/quilm.h"
#include "platform/kernel_control/resync_statistics.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/resync/host_statistics.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace PexaResync {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

template <class Record>
uint64_t GetRate(const QUILMEntryHeader& entry) {
    QuilmPayload<Record> record;
    if (const KELM_ReturnStatus status = record.Read(entry)) {
        MainLog().Log(Welmo::LEVEL_ERROR, "resyncMonitor: failed to ExprMsh_UmshSingle%1 entry %2",
                      PayloadSchema<Record>::kName, KelmStatusToString(status));
        return 0;
    }
    return record->avgRecWriteBytesPerSec;
}

/// Returns true if resynchronization is writing to the disk that this status entry describes.
bool IsSyncing(const QUILMEntryHeader& entry) {
    return (entry.Type() == QUILM_TYPE_DISK_PERF_TIER_STATUS ? GetRate<QuilmDiskPerfTierStatus>(entry)
                                                             : GetRate<QuilmDiskCapacityTierStatus>(entry)) != 0;
}

bool IsAnyDiskSyncing(uint8_t entryType) {
    EntryWalk disks(OwnEntries(entryType));
    while (disks.Next()) {
        if (IsSyncing(*disks)) return true;
    }
    return false;
}

}  // namespace

void PexaHostResyncMonitor::RegisterResyncMonitor() {
    if (!PexaUtil::IsPexa2ResyncEtaMonitorVornelEnabled()) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "resyncMonitor: vornel not enabled");
        return;
    }
    if (!_kernel->GetInfoCluster().IsPexaKrennEnabled(true)) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "resyncMonitor: skip monitor for non-krenn cluster");
        return;
    }
    bool isWaiting = false;
    {
        const ScopedLock guard(_lock);
        isWaiting = _hasStarted && !_isCollecting;
        if (!isWaiting && std::exchange(_isRegistered, true)) return;
    }
    const Ref<PexaHostResyncMonitor> self(this);
    if (isWaiting) {  // subscribe again, because the host may have joined another cluster
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self] { self->RegisterQuilmEventsMonitor(); });
    } else {
        _logger->Log(Welmo::LEVEL_INFO, "resyncMonitor: initializing with RegisterResyncMonitor");
        _registerFirst.Request([self] { self->RegisterQuilmEventsMonitor(); });
    }
}

void PexaHostResyncMonitor::RegisterQuilmEventsMonitor() {
    {
        const ScopedLock guard(_lock);
        if (_isCollecting || _isStopped) return;
        _hasStarted = true;
    }
    PEXAUUID cluster{};
    try {
        const std::string uuid = _kernel->GetInfoCluster().GetFirstClusterUuid();
        if (uuid.empty()) return;  // joining a cluster will trigger a refresh, which subscribes again
        cluster = PexaUtil::ConvertFromPexaUuidStr(uuid);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "resyncMonitor: Failed to get cluster UUID, code: %1", e);
        return RegisterLater();
    }
    const PexaQuilmUtil::QuilmUtil directory;
    SubscribeToResyncMonitorEvents(_performanceTier, QUILM_TYPE_DISK_PERF_TIER_STATUS, cluster);
    SubscribeToResyncMonitorEvents(_capacityTier, QUILM_TYPE_DISK_CAPACITY_TIER_STATUS, cluster);
    {
        const ScopedLock guard(_lock);
        if (!_isCollecting && !_isStopped) return;
    }
    UnRegisterQuilmEventsMonitor();  // not needed anymore, because collecting or stopping has begun in the meantime
}

void PexaHostResyncMonitor::SubscribeToResyncMonitorEvents(EntrySubscription& subscription, uint8_t entryType,
                                                           const PEXAUUID& cluster) {
    QuilmQuery query = OwnEntries(entryType);
    query.cluster = cluster;
    const KELM_ReturnStatus status =
        subscription.Subscribe(query, [self = Ref<PexaHostResyncMonitor>(this), entryType](const EntryEvent& event) {
            self->HandleQuilmResyncEvents(entryType, event);
        });
    if (status == KELM_OK || status == KELM_EXISTS) return;
    _logger->Log(Welmo::LEVEL_ERROR, "resyncMonitor: Failed to subscribe to resync events: %1",
                 KelmStatusToString(status));
    RegisterLater();
}

void PexaHostResyncMonitor::RegisterLater() {
    _registerAgain.Request([self = Ref<PexaHostResyncMonitor>(this)] { self->RegisterQuilmEventsMonitor(); });
}

void PexaHostResyncMonitor::UnRegisterQuilmEventsMonitor() {
    _performanceTier.Unsubscribe();
    _capacityTier.Unsubscribe();
}

void PexaHostResyncMonitor::HandleQuilmResyncEvents(uint8_t entryType, const EntryEvent& event) {
    // The subscription has ended, for example because the directory became unavailable, so subscribe again.
    if (event.status == KELM_IS_DISABLED) return RegisterLater();
    bool isSyncing = false;
    if (event.entry != nullptr && event.status == KELM_OK) {
        QuilmFullEntry full;
        const KELM_ReturnStatus status = QUILM_FindFullEntryByHeader(event.entry, 0, &exprDefaultAlloc, 1, full.Out());
        if (status != KELM_OK) {
            _logger->Log(Welmo::LEVEL_ERROR,
                         entryType == QUILM_TYPE_DISK_PERF_TIER_STATUS
                             ? "resynMonitor: Failed to find QuilmDiskPerfTierStatus entry %1"
                             : "resynMonitor: Failed to find QuilmDiskCapacityTierStatus entry %1",
                         KelmStatusToString(status));
        }
        isSyncing = status == KELM_OK && IsSyncing(*full);
    } else if (event.status == KELM_IS_ENABLED || event.status == KELM_EOVERFLOW) {
        isSyncing = IsAnyDiskSyncing(entryType);  // some disks may already be resynchronizing
    }
    if (!isSyncing) return;
    _logger->Log(Welmo::LEVEL_INFO, "resyncMonitor: starting monitor thread...");
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
        [self = Ref<PexaHostResyncMonitor>(this)] { self->MonitorResyncProgress(); });
}

void PexaHostResyncMonitor::MonitorResyncProgress() {
    {
        const ScopedLock guard(_lock);
        if (_isStopped || std::exchange(_isCollecting, true)) return;
        _idlePasses = 0;
    }
    UnRegisterQuilmEventsMonitor();
    Collect();
}

void PexaHostResyncMonitor::Collect() {
    constexpr int kMaxIdlePasses = 3;
    Welmo::OnExit end([&] { EndCollecting(); });
    _logger->Log(Welmo::LEVEL_INFO, "resyncMonitor: collecting disk stats...");
    bool isActive = false;
    if (!CollectResyncEtaDiskStats(isActive)) return;
    bool isLast = false;
    {
        const ScopedLock guard(_lock);
        _idlePasses = isActive ? 0 : _idlePasses + 1;
        isLast = _idlePasses == kMaxIdlePasses;
    }
    _next.Request(
        [self = Ref<PexaHostResyncMonitor>(this), isLast] { isLast ? self->EndCollecting() : self->Collect(); });
    end.Dismiss();
}

void PexaHostResyncMonitor::EndCollecting() {
    _logger->Log(Welmo::LEVEL_INFO, "resyncMonitor: stopping resync progress monitoring");
    {
        const ScopedLock guard(_lock);
        _isCollecting = false;
    }
    // Wait before subscribing again. Otherwise a disk that is resynchronizing would immediately restart a collection
    // that has just failed.
    RegisterLater();
}

bool PexaHostResyncMonitor::CollectResyncEtaDiskStats(bool& isActive) const {
    constexpr double kOldWeight = 0.9;
    constexpr double kNewWeight = 0.1;
    HostResyncStats stats;
    if (const KELM_ReturnStatus status = QueryHostSyncingObjects(stats)) {
        _logger->Log(Welmo::LEVEL_ERROR, "resyncMonitor: Unable to collect ResyncETA disks stats: %1",
                     KelmStatusToString(status));
        return false;
    }
    for (auto& [uuid, disk] : stats.disks) {
        isActive = isActive || disk.activeBytesToSync != 0;
        try {
            const auto before = static_cast<double>(PexaUtil::GetDiskWeightedAvgResyncWritePerSec(uuid));
            disk.weightedAvgRecWriteBytesPerSec = static_cast<uint64_t>(
                kOldWeight * before + kNewWeight * static_cast<double>(disk.avgRecWriteBytesPerSec));
        } catch (const std::exception&) {
            _logger->Log(Welmo::LEVEL_ERROR, "resyncMonitor: Unable to get weighted resync bandwidth from TELVI");
        }
        _logger->Log(Welmo::LEVEL_INFO,
                     "resyncMonitor: Saving disk stats to TELVI: diskUuid=%1, statsTimestamp=%2, "
                     "avgRecWriteBytesPerSec=%3, weightedAvgRecWriteBytesPerSec=%4, activeBytesToSync=%5, "
                     "activeObjects=%6, activeETA=%7, pendingBytesToSync=%8, pendingObject=%9",
                     uuid, disk.statsTimestamp, disk.avgRecWriteBytesPerSec, disk.weightedAvgRecWriteBytesPerSec,
                     disk.activeBytesToSync, disk.activeObjects, disk.activeETA, disk.pendingBytesToSync,
                     disk.pendingObject);
        try {
            PexaUtil::SetResyncEtaDiskStats(uuid, disk.statsTimestamp, disk.avgRecWriteBytesPerSec,
                                            disk.weightedAvgRecWriteBytesPerSec, disk.activeBytesToSync,
                                            disk.activeObjects, disk.activeETA, disk.pendingBytesToSync,
                                            disk.pendingObject);
        } catch (const std::exception&) {
            _logger->Log(Welmo::LEVEL_ERROR, "resyncMonitor: Unable to save stats to telvi for disk %1", uuid);
        }
    }
    _logger->Log(Welmo::LEVEL_INFO,
                 "resyncMonitor: Saving cluster stats to telvi: statsTimestamp=%1, queuedBytesToSync=%2, "
                 "queuedObject=%3 ",
                 stats.statsTimestamp, stats.queuedBytesToSync, stats.queuedObject);
    try {
        PexaUtil::SetResyncEtaClusterStats(stats.statsTimestamp, stats.queuedBytesToSync, stats.queuedObject);
    } catch (const std::exception&) {
        _logger->Log(Welmo::LEVEL_ERROR, "resyncMonitor: Unable to save ResyncETA cluster stats to TELVI");
    }
    return true;
}

void PexaHostResyncMonitor::Stop() {
    {
        const ScopedLock guard(_lock);
        _isStopped = true;
    }
    _registerFirst.Stop();
    _next.Stop();
    _registerAgain.Stop();
    UnRegisterQuilmEventsMonitor();
}

}  // namespace PexaResync
