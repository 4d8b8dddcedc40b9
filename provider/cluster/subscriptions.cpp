#include "provider/cluster/subscriptions.h"

#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/switches.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/decommission_entry.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Welmo::Ref;

namespace {

/// An event's handler runs under the event's name when no other operation id is set.
EntrySubscription::Callback Named(const char* name, const EntrySubscription::Callback& event) {
    return [name, event](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
        const auto opId = PyCppArdel::OpIdOnStack::ForEvent(name);
        event(entry, cluster, status);
    };
}

}  // namespace

DirectorySubscriptions::DirectorySubscriptions(
    const Ref<Welmo::System::LockableObject>& providerLock, const Ref<KelmCtl::Pexa::PexaInfo>& kernel,
    const Ref<HostState>& state, const Ref<DiskDecommission>& decommissioning, const Ref<Announcements>& announcements,
    const Ref<DatastoreRefresh>& datastoreRefresh, const Ref<PexaCapacity::Trackers>& capacity,
    const Ref<PexaDatastoreCapability::DatastoreCapabilityHelper>& capability, const Followers& followers,
    const Ref<Welmo::Service::Logger>& logger)
    : _lock(providerLock),
      _kernel(kernel),
      _state(state),
      _decommissioning(decommissioning),
      _announcements(announcements),
      _datastoreRefresh(datastoreRefresh),
      _capacity(capacity),
      _capability(capability),
      _logger(logger) {
    const auto toHost = [capacity](uint8_t type) {
        return [=](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
            capacity->host->UponQuilmEntryUpdate(cluster, type, entry, status);
        };
    };
    const auto toSingleTier = [capacity](uint8_t type) {
        return [=](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
            capacity->hostSingleTier->UponQuilmEntryUpdate(cluster, type, entry, status);
        };
    };
    const auto toBoth = [=](uint8_t type) {
        return [=](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
            toSingleTier(type)(entry, cluster, status);
            toHost(type)(entry, cluster, status);
        };
    };
    // Subscriptions keep this object, so that its events may use it.
    constexpr bool kAnyOwner = false;
    constexpr bool kThisHost = true;

    AddRow(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, kAnyOwner, "Error subscribing for membership updates: %1",
           Named("QUILMMembershipUpdate",
                 [announcements](const QUILMEntryHeader*, const PEXAUUID&, KELM_ReturnStatus status) {
                     announcements->PostMembershipUpdate(status);
                 }));
    AddRow(QUILM_TYPE_NODE, kAnyOwner, "Error subscribing for node updates: %1",
           Named("QUILMNodeUpdate",
                 [=, this](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
                     if (entry == nullptr || entry->uuid == GetSelf()) {
                         toBoth(QUILM_TYPE_NODE)(entry, cluster, status);
                     }
                     announcements->PostNodeUpdate(status);
                 }));
    AddRow(QUILM_TYPE_HOSTNAME, kAnyOwner, "Error subscribing for hostname updates: %1",
           Named("QUILMHostnameUpdate",
                 [announcements](const QUILMEntryHeader*, const PEXAUUID&, KELM_ReturnStatus status) {
                     announcements->PostHostnameUpdate(status);
                 }));
    AddRow(QUILM_TYPE_DISK, kAnyOwner, "Error subscribing for disk updates: %1",
           Named("QUILMDiskEntryUpdate", [this](const QUILMEntryHeader* entry, const PEXAUUID& cluster,
                                                KELM_ReturnStatus status) { UponDiskEntry(entry, cluster, status); }));
    AddRow(QUILM_TYPE_DISK_DECOM_STATE, kThisHost, "Error subscribing for disk decom updates: %1",
           [decommissioning](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
               decommissioning->QUILMDiskDecommEntryUpdate(entry, cluster, status);
           });
    AddRow(QUILM_TYPE_NODE_DECOM_STATE, kAnyOwner, "Error subscribing for node decommission state updates: %1",
           [=, this](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
               const auto opId = GetDecomEntryOpIds(entry, cluster, "QUILMNodeDecommEntryUpdate");
               if (entry == nullptr || entry->uuid == GetSelf()) {
                   toBoth(QUILM_TYPE_NODE_DECOM_STATE)(entry, cluster, status);
               }
               followers.nodeDecommission(entry, status);
               followers.clusterShape();
           });
    AddRow(QUILM_TYPE_NODE_FAULT_DOMAIN, kAnyOwner, "Error subscribing for fault domain updates: %1",
           Named("QUILMNodeFaultDomainUpdate", [followers](const QUILMEntryHeader*, const PEXAUUID&,
                                                           KELM_ReturnStatus) { followers.clusterShape(); }));

    AddRow(QUILM_TYPE_DOBM_OBJECT, kThisHost, "Error subscribing for local object status updates: %1",
           Named("QUILMLocalObjectEntryUpdate",
                 [followers](const QUILMEntryHeader* entry, const PEXAUUID&, KELM_ReturnStatus status) {
                     followers.localObject(entry, status);
                 }));
    AddRow(QUILM_TYPE_DISK_STATUS, kThisHost, "Error subscribing for disk status updates: %1",
           Named("QUILMDiskStatusUpdate", toHost(QUILM_TYPE_DISK_STATUS)));
    AddRow(QUILM_TYPE_DISK_USAGE, kThisHost, "Error subscribing for disk usage updates: %1",
           Named("QUILMDiskUsageUpdate", toHost(QUILM_TYPE_DISK_USAGE)));
    AddRow(QUILM_TYPE_HEALTH_STATUS, kThisHost, "Error subscribing for disk health updates: %1",
           Named("QUILMDiskHealthUpdate", toBoth(QUILM_TYPE_HEALTH_STATUS)));
    AddRow(QUILM_TYPE_QUILM_MASTER, kAnyOwner, "Error subscribing for primary updates: %1",
           Named("QUILMMasterUpdate",
                 [=, this](const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status) {
                     const PEXAUUID self = GetSelf();
                     capacity->cluster->UponMasterUpdate(cluster, self, entry, status);
                     capacity->clusterSingleTier->UponMasterUpdate(cluster, self, entry, status);
                     capability->UponMasterUpdate(cluster, status);
                 }));
    AddRow(QUILM_TYPE_DISK_CAPACITY_TIER, kThisHost, "Error subscribing for disk capacity tier updates: %1",
           Named("QUILMDiskCapTierUpdate", toSingleTier(QUILM_TYPE_DISK_CAPACITY_TIER)));
    AddRow(QUILM_TYPE_DISK_CAPACITY_TIER_STATUS, kThisHost,
           "Error subscribing for disk capacity tier status updates: %1",
           Named("QUILMDiskCapTierStatusUpdate", toSingleTier(QUILM_TYPE_DISK_CAPACITY_TIER_STATUS)));
    AddRow(QUILM_TYPE_DISK_PERF_TIER, kThisHost, "Error subscribing for disk perf tier updates: %1",
           Named("QUILMDiskPerfTierUpdate", toSingleTier(QUILM_TYPE_DISK_PERF_TIER)));
    AddRow(QUILM_TYPE_DISK_PERF_TIER_STATUS, kThisHost, "Error subscribing for disk perf tier status updates: %1",
           Named("QUILMDiskPerfTierStatusUpdate", toSingleTier(QUILM_TYPE_DISK_PERF_TIER_STATUS)));
}

PEXAUUID DirectorySubscriptions::GetSelf() const {
    const Welmo::System::ScopedLock guard(_selfLock);
    return _self;
}

void DirectorySubscriptions::AddRow(uint8_t entryType, bool ofThisHost, const char* failure, Event event) {
    _rows.push_back(std::unique_ptr<Row>(new Row{entryType, ofThisHost, failure, std::move(event)}));
}

void DirectorySubscriptions::RefreshLocked() {
    if (_state->IsPexaEnabledCachedLocked()) {
        RegisterQuilmCallbacks();
    } else {
        UnregisterQuilmCallbacks();
    }
}

void DirectorySubscriptions::RegisterQuilmCallbacks() {
    bool isComplete = false;
    const Welmo::OnExit end([&] {
        if (!isComplete) SubscribeAgain(_again);
    });
    isComplete = Subscribe();
}

void DirectorySubscriptions::SubscribeAgain(DelayedWork& when) {
    when.Request([self = Ref<DirectorySubscriptions>(this)] {
        const ProviderGuard guard(self->_lock);
        try {
            self->_state->InvalidateAllLocked();
            self->RefreshLocked();
        } catch (const std::exception& e) {
            self->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
            self->SubscribeAgain(self->_again);
        }
    });
}

bool DirectorySubscriptions::Subscribe() {
    const PexaQuilmUtil::QuilmUtil directory;
    PEXAUUID self{};
    if (const KELM_ReturnStatus status = QUILM_GetSelfUUID(&self)) {
        _logger->Log(Welmo::LEVEL_ERROR, "Unable to get self node uuid: %1", KelmStatusToString(status));
        return false;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Initialize self node uuid: %1", FormatUuidLogArg(&self));
    {
        const Welmo::System::ScopedLock guard(_selfLock);
        _self = self;
    }
    if (_kernel->GetNodeType() != KelmCtl::Pexa::DATA_NODE) return true;
    _logger->Log(Welmo::LEVEL_INFO, "Subscribe membership update on data node");
    bool isComplete = true;
    for (const auto& row : _rows) {
        QuilmQuery query = row->ofThisHost ? OwnEntries(row->entryType) : AllEntries(row->entryType);
        if (row->entryType == QUILM_TYPE_NODE_FAULT_DOMAIN) query = WithMarks(query, 0x28);
        const KELM_ReturnStatus status = row->subscription.Subscribe(
            query, [self = Ref<DirectorySubscriptions>(this), &event = row->event](
                       const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus code) {
                event(entry, cluster, code);
                // Ended, perhaps by the directory, which comes back, or because the host has left and joined again.
                if (code == KELM_IS_DISABLED) self->SubscribeAgain(self->_atOnce);
            });
        if (status == KELM_OK || status == KELM_EXISTS) continue;
        _logger->Log(Welmo::LEVEL_ERROR, row->failure, KelmStatusToString(status));
        isComplete = false;
    }
    return isComplete;
}

void DirectorySubscriptions::UnregisterQuilmCallbacks() {
    _again.Cancel();
    for (const auto& row : _rows) row->subscription.Unsubscribe();
}

void DirectorySubscriptions::Stop() {
    _atOnce.Stop();
    _again.Stop();
    _look.Stop();
    UnregisterQuilmCallbacks();
}

void DirectorySubscriptions::UponDiskEntry(const QUILMEntryHeader* entry, const PEXAUUID& cluster,
                                           KELM_ReturnStatus status) {
    const bool isOurs = entry != nullptr && entry->owner == GetSelf();
    // Notices without an entry, as of lost events, concern everybody's disks.
    if (isOurs || entry == nullptr) _capacity->host->UponQuilmEntryUpdate(cluster, QUILM_TYPE_DISK, entry, status);
    bool isCacheStale = false;
    if (status == KELM_NOT_FOUND) {
        isCacheStale = isOurs;
    } else if (status == KELM_OK) {
        PexaCapacity::QuilmDiskEntryInfo disk;
        PexaCapacity::RetrieveFullQuilmEntry(*entry, cluster, disk);
        if (disk.isSsd) return;  // a cache disk holds no capacity
        isCacheStale = isOurs && entry->revision == 0;
    } else if (status == KELM_EOVERFLOW) {
        isCacheStale = true;  // what was lost may have told of this host's disks
    } else {
        return;
    }
    if (isCacheStale) _logger->Log(Welmo::LEVEL_VERBOSE, "Invalidate storage info cache");
    const bool isUpdatePosted = !Pexa_IsVFVCSDCompatible(cluster);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Schedule capacity update cacheRefresh %1 postUpdate %2", isCacheStale,
                 isUpdatePosted);
    if (!isCacheStale && !isUpdatePosted) return;
    const PEXAUUID disk = entry != nullptr ? entry->uuid : PEXAUUID{};
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([=, self = Ref<DirectorySubscriptions>(this)] {
        if (isCacheStale) {
            const ProviderGuard guard(self->_lock);
            // While disks are changed, whoever changes them sees to it at the end.
            if (!self->_decommissioning->IsUnderWay()) self->_state->InvalidateStorageInfoCacheLocked();
        }
        if (isUpdatePosted) self->PostCapacityUpdate(status, disk);
    });
}

void DirectorySubscriptions::PostCapacityUpdate(KELM_ReturnStatus status, const PEXAUUID& disk) {
    _logger->Log(Welmo::LEVEL_INFO, "Capacity update triggered for %1 with code %2", FormatUuidLogArg(&disk),
                 KelmStatusToString(status));
    if (status != KELM_OK || disk.IsZero() || HasStatusEntry(disk)) return _datastoreRefresh->QueueNoConfig();
    constexpr std::int64_t kLongestWaitMicros = 30'000'000;
    {
        const Welmo::System::ScopedLock guard(_newDisksLock);
        _newDisks.emplace(disk, Welmo::Clock::MonotonicMicros() + kLongestWaitMicros);
    }
    LookForStatusEntriesLater();
}

bool DirectorySubscriptions::HasStatusEntry(const PEXAUUID& disk) {
    const PexaQuilmUtil::QuilmUtil directory;
    return HeaderWalk(WithMarks(EntryOf(QUILM_TYPE_DISK_STATUS, disk), 0x04)).Next();
}

void DirectorySubscriptions::LookForStatusEntriesLater() {
    _look.Request([self = Ref<DirectorySubscriptions>(this)] { self->LookForStatusEntries(); });
}

void DirectorySubscriptions::LookForStatusEntries() {
    std::map<PEXAUUID, std::int64_t> waiting;
    {
        const Welmo::System::ScopedLock guard(_newDisksLock);
        waiting = _newDisks;
    }
    const std::int64_t now = Welmo::Clock::MonotonicMicros();
    std::erase_if(waiting, [&](const auto& item) {
        const auto& [disk, end] = item;
        if (HasStatusEntry(disk)) return false;
        if (now < end) return true;
        _logger->Log(Welmo::LEVEL_WARNING, "Retry timed out to get status entry for disk %1", FormatUuidLogArg(&disk));
        return false;
    });
    bool isAnyLeft = false;
    {
        const Welmo::System::ScopedLock guard(_newDisksLock);
        for (const auto& [disk, end] : waiting) _newDisks.erase(disk);
        isAnyLeft = !_newDisks.empty();
    }
    if (isAnyLeft) LookForStatusEntriesLater();
    if (!waiting.empty()) _datastoreRefresh->QueueNoConfig();
}

}  // namespace Hostsvc
