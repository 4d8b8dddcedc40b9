/*
 * Turns directory events about capacity, disks and datastore features into refresh requests to
 * `_refresh`. The static callbacks get the object back from the cookie; work that needs the
 * provider lock moves to a work item, since an event may arrive in a context where waiting for
 * that lock is unwanted. A disk event can first drop the cached storage information and then
 * request the refresh. If the disk has no status entry yet, it waits in `_newDisks`, where a
 * repeated check finds the entry or gives up.
 */
#include "provider/host_state/capacity_events.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/clock.h"
#include "provider/directory/entries.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/deferred_work.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using PyCppArdel::OpIdOnStack;
using Welmo::Ref;

void CapacityEvents::StartLocked() {
    // The subscriptions get `this` as a plain pointer, which holds no reference. This extra one
    // keeps the cookie valid for the callbacks.
    IncRef();  // the subscriptions exist until the process exits
    AddPendingQuilmSubscription(QUILM_TYPE_PEXA_CLUSTER_CAPACITY, &QUILMClusterCapacityUpdate, this, nullptr, true,
                                false);
    AddPendingQuilmSubscription(QUILM_TYPE_CLUSTER_CAPACITY_SINGLE_TIER, &QUILMClusterCapacityUpdate, this, nullptr,
                                true, false);
    AddPendingQuilmSubscription(QUILM_TYPE_DATASTORE_CAPABILITY, &QUILMDatastoreCapabilityUpdate, this, nullptr, true,
                                false);
}

KELM_ReturnStatus CapacityEvents::QUILMClusterCapacityUpdate(void* cookie, const QUILMEntryHeader* entry, uint32_t,
                                                             PEXAUUID cluster, KELM_ReturnStatus status) {
    constexpr const char* kName = "QUILMClusterCapacityUpdate";
    const auto& self = *static_cast<CapacityEvents*>(cookie);
    const auto opId = OpIdOnStack::ForEvent(kName);
    self._logger->Log(Welmo::LEVEL_VERBOSE, "%1 subClusterUuid %2 errorCode %3", kName, FormatUuidLogArg(&cluster),
                      KelmStatusToString(status));
    // One callback serves both capacity types, so the entry's type selects the tracker. An event
    // without an entry updates neither tracker, but still leads to a refresh, whatever its status
    // is.
    if (entry != nullptr && entry->Type() == QUILM_TYPE_PEXA_CLUSTER_CAPACITY) {
        self._capacity->cluster->UponClusterCapacityUpdate(cluster);
    } else if (entry != nullptr) {
        self._capacity->clusterSingleTier->UponClusterCapacityUpdate(cluster);
    }
    self._refresh->QueueNoConfig();
    return KELM_OK;
}

KELM_ReturnStatus CapacityEvents::QUILMDatastoreCapabilityUpdate(void* cookie, const QUILMEntryHeader*, uint32_t,
                                                                 PEXAUUID cluster, KELM_ReturnStatus status) {
    constexpr const char* kName = "QUILMDatastoreCapabilityUpdate";
    // The reference is captured by the work item below, so the object outlives this callback until
    // the work has run.
    const Ref<CapacityEvents> self(static_cast<CapacityEvents*>(cookie));
    const auto opId = OpIdOnStack::ForEvent(kName);
    self->_logger->Log(Welmo::LEVEL_VERBOSE, "%1 subClusterUuid %2 errorCode %3", kName, FormatUuidLogArg(&cluster),
                       KelmStatusToString(status));
    if (status == KELM_OK || status == KELM_IS_ENABLED || status == KELM_EOVERFLOW) {
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
            [self, cluster] { self->PostDatatoreCapabilityUpdate(cluster); });
    }
    return KELM_OK;
}

// Runs as a work item or from the retry timer and takes the provider lock itself, so the caller
// mustn't hold it. A false result ends the call without a refresh. After an exception the update
// is retried, but the refresh is requested right away, too.
void CapacityEvents::PostDatatoreCapabilityUpdate(const PEXAUUID& cluster) {
    const ProviderGuard guard(_lock);
    try {
        if (!UpdateCapability(cluster)) return;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to update remote datastore capbability: %1", e);
        RetryLater(cluster);
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "Send datastore capability update notification to quayd");
    _refresh->QueueNoConfig();
}

bool CapacityEvents::UpdateCapability(const PEXAUUID& cluster) {
    if (_kernel->GetNodeType() != KelmCtl::Pexa::DATA_NODE) {
        _logger->Log(Welmo::LEVEL_INFO, "Skip datastore capability update on non normal node.");
        return false;
    }
    const std::string uuid = KelmCtl::Pexa::PexaUtil::PexaUuidToString(cluster);
    const std::string own = GetOwnClusterUuid(_kernel->GetInfoCluster());
    // The host's own cluster needs no kernel call, but the agent still has to refresh, hence true.
    if (uuid == own) return true;
    // An empty `own` stops the update unless the host is in compute mode, where having no cluster
    // of its own is accepted and the remote capability is still set.
    if (own.empty() && !_kernel->GetInfoCluster().IsComputeMode()) {
        _logger->Log(Welmo::LEVEL_INFO, "Skip datastore capability update because QUILM has been disabled.");
        return false;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Setting remote datastore capability to nuvko kelmkernel");
    uint64_t capability = 0;
    const KELM_ReturnStatus status = KelmCtl::Pexa::PexaUtil::GetDsCapFromQUILM(cluster, capability);
    if (status == KELM_OK) {
        _kernel->GetInfoDatastore().SetDatastoreCapabilityForCluster(uuid, capability);
        return true;
    }
    if (status == KELM_SHUTTING_DOWN) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Cannot get datastore capability from QUILMbecasue Pexa is disabled on local host: %1.",
                     KelmStatusToString(status));
    } else {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to get datastore capability from QUILM: status %1.",
                     KelmStatusToString(status));
        // A missing entry isn't asked for again, and neither is one that failed because of
        // KELM_SHUTTING_DOWN. Other errors lead to a new attempt after 60 seconds, which can
        // schedule the next one in turn.
        if (status != KELM_NOT_FOUND) RetryLater(cluster);
    }
    return false;
}

void CapacityEvents::RetryLater(const PEXAUUID& cluster) {
    Ref<Welmo::System::ScheduledItem> item;
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(
        [self = Ref<CapacityEvents>(this), cluster] {
            // Stop() doesn't cancel this timer. It sets the flag, and a timer that fires later
            // then does nothing.
            if (!self->_isStopped) self->PostDatatoreCapabilityUpdate(cluster);
        },
        60s, item);
}

// Decides two things separately: whether this host's cached storage information is stale, and
// whether a capacity update is posted. For example, KELM_OK for another host's capacity disk
// leaves the cache alone but may post an update, while KELM_NOT_FOUND for an own disk makes the
// cache stale.
void CapacityEvents::UponDiskEntry(const EntryEvent& event, const PEXAUUID& self) {
    const auto& [entry, cluster, status] = event;
    const bool isOurs = entry != nullptr && entry->owner == self;
    // An event without an entry, for example after events were lost, may be about this host's disks.
    if (isOurs || entry == nullptr) _capacity->host->UponQuilmEntryUpdate(QUILM_TYPE_DISK, event);
    bool isCacheStale = false;
    if (status == KELM_NOT_FOUND) {
        isCacheStale = isOurs;
    } else if (status == KELM_OK) {
        PexaCapacity::QuilmDiskEntryInfo disk;
        PexaCapacity::RetrieveFullQuilmEntry(*entry, cluster, disk);
        if (disk.isSsd) return;  // cache disks don't add capacity
        // Later revisions of an own disk's entry, such as revision 3, leave the cache as it is.
        isCacheStale = isOurs && entry->revision == 0;
    } else if (status == KELM_EOVERFLOW) {
        isCacheStale = true;  // the lost events may have been about this host's disks
    } else {
        return;
    }
    if (isCacheStale) _logger->Log(Welmo::LEVEL_VERBOSE, "Invalidate storage info cache");
    const bool isUpdatePosted = !Pexa_IsVFVCSDCompatible(&cluster);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Schedule capacity update cacheRefresh %1 postUpdate %2", isCacheStale,
                 isUpdatePosted);
    if (!isCacheStale && !isUpdatePosted) return;
    // Without an entry the uuid stays zero, which makes PostCapacityUpdate() request the refresh
    // without waiting for a status entry.
    const PEXAUUID disk = entry != nullptr ? entry->uuid : PEXAUUID{};
    // The closure runs after the event is gone, so it holds copies and its own reference. The
    // cache is invalidated before the update is posted, and the provider lock is released in
    // between.
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([=, status = event.status, events = Ref<CapacityEvents>(this)] {
        if (isCacheStale) {
            const ProviderGuard guard(events->_lock);
            // An operation that removes disks invalidates the cache itself when it ends.
            if (!events->_isRemovingDisks()) events->_state->InvalidateStorageInfoCacheLocked();
        }
        if (isUpdatePosted) events->PostCapacityUpdate(status, disk);
    });
}

void CapacityEvents::PostCapacityUpdate(KELM_ReturnStatus status, const PEXAUUID& disk) {
    _logger->Log(Welmo::LEVEL_INFO, "Capacity update triggered for %1 with code %2", FormatUuidLogArg(&disk),
                 KelmStatusToString(status));
    // The tests run from left to right, so the directory is searched only for a real disk with
    // KELM_OK. If the status entry is there already, nothing has to be waited for.
    if (status != KELM_OK || disk.IsZero() || HasStatusEntry(disk)) return _refresh->QueueNoConfig();
    constexpr std::int64_t kMaxWaitMicros = 30'000'000;
    {
        const Welmo::System::ScopedLock guard(_newDisksLock);
        // emplace() keeps an existing item, so a second event for the same disk doesn't extend the
        // wait. A disk first seen at 5 s on the monotonic clock is given up at 35 s, even if
        // another event comes at 20 s.
        _newDisks.emplace(disk, Welmo::Clock::MonotonicMicros() + kMaxWaitMicros);
    }
    LookForStatusEntriesLater();
}

bool CapacityEvents::HasStatusEntry(const PEXAUUID& disk) {
    const PexaQuilmUtil::QuilmUtil directory;
    return HeaderWalk(WithFlags(EntryOf(QUILM_TYPE_DISK_STATUS, disk), 0x04)).Next();
}

void CapacityEvents::LookForStatusEntriesLater() {
    _statusEntryCheck.Request([self = Ref<CapacityEvents>(this)] { self->LookForStatusEntries(); });
}

void CapacityEvents::LookForStatusEntries() {
    // Starts with all new disks. Those that still have to wait for a status entry are removed below.
    std::map<PEXAUUID, std::int64_t> finished;
    {
        // Works on a copy so that the directory is searched without the lock, and
        // PostCapacityUpdate() can add disks meanwhile.
        const Welmo::System::ScopedLock guard(_newDisksLock);
        finished = _newDisks;
    }
    const std::int64_t now = Welmo::Clock::MonotonicMicros();
    // Returning true removes a disk from `finished`, which means that it keeps waiting. The search
    // comes before the time check, so an entry that appears at the last moment causes no warning.
    std::erase_if(finished, [&](const auto& item) {
        const auto& [disk, end] = item;
        if (HasStatusEntry(disk)) return false;
        if (now < end) return true;
        _logger->Log(Welmo::LEVEL_WARNING, "Retry timed out to get status entry for disk %1", FormatUuidLogArg(&disk));
        return false;
    });
    bool isAnyLeft = false;
    {
        const Welmo::System::ScopedLock guard(_newDisksLock);
        // Erases just the finished disks instead of writing the copy back, which would lose disks
        // added since. If A has its entry, B has 10 s left and C is past its end, A and C are
        // erased and B is checked again.
        for (const auto& [disk, end] : finished) _newDisks.erase(disk);
        isAnyLeft = !_newDisks.empty();
    }
    if (isAnyLeft) LookForStatusEntriesLater();
    // One request covers all disks finished in this round. Disks that timed out count as well, so
    // the agent refreshes even without their status entries.
    if (!finished.empty()) _refresh->QueueNoConfig();
}

}  // namespace Hostsvc
