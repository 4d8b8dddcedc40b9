/*
 * Keeps one subscription to the cluster's directory for each row of a table, and routes every
 * event through Handle() to the capacity trackers and then to the row's handler. RefreshLocked()
 * creates or ends the subscriptions, depending on whether the product is enabled. When a
 * subscription ends or can't be created, a timer takes the provider lock and runs RefreshLocked()
 * again, because event handlers must not take that lock themselves. The host's own uuid is shared
 * between both sides under a separate lock and must be stored before the first subscription is
 * created.
 */
#include "provider/cluster/subscriptions.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/decommission_entry.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Welmo::Ref;

namespace {

// These are the values of Row::onlyOwned. They select between a query for the entries of all hosts
// and one for the entries that this host owns.
constexpr bool kAnyOwner = false;
constexpr bool kThisHost = true;

}  // namespace

// A row and its subscription share the same index, so `_subscriptions[i]` belongs to `kRows[i]`.
// Change kRowCount together with the rows: a row too many doesn't compile, but a row too few
// leaves a zeroed row that would still be subscribed. Rows without a handler only feed the
// trackers.
const std::array<DirectorySubscriptions::Row, DirectorySubscriptions::kRowCount> DirectorySubscriptions::kRows{{
    {QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, kAnyOwner, "membership", "QUILMMembershipUpdate", Trackers::None,
     &Self::UponMembership},
    {QUILM_TYPE_NODE, kAnyOwner, "node", "QUILMNodeUpdate", Trackers::Both, &Self::UponNode},
    {QUILM_TYPE_HOSTNAME, kAnyOwner, "hostname", "QUILMHostnameUpdate", Trackers::None, &Self::UponHostname},
    {QUILM_TYPE_DISK, kAnyOwner, "disk", "QUILMDiskEntryUpdate", Trackers::None, &Self::UponDisk},
    {QUILM_TYPE_DISK_DECOM_STATE, kThisHost, "disk decom", "QUILMDiskDecommEntryUpdate", Trackers::None,
     &Self::UponDiskDecommission},
    {QUILM_TYPE_NODE_DECOM_STATE, kAnyOwner, "node decommission state", "QUILMNodeDecommEntryUpdate", Trackers::Both,
     &Self::UponNodeDecommission},
    {QUILM_TYPE_NODE_FAULT_DOMAIN, kAnyOwner, "fault domain", "QUILMNodeFaultDomainUpdate", Trackers::None,
     &Self::UponFaultDomain},
    {QUILM_TYPE_DOBM_OBJECT, kThisHost, "local object status", "QUILMLocalObjectEntryUpdate", Trackers::None,
     &Self::UponLocalObject},
    {QUILM_TYPE_DISK_STATUS, kThisHost, "disk status", "QUILMDiskStatusUpdate", Trackers::DiskGroups},
    {QUILM_TYPE_DISK_USAGE, kThisHost, "disk usage", "QUILMDiskUsageUpdate", Trackers::DiskGroups},
    {QUILM_TYPE_HEALTH_STATUS, kThisHost, "disk health", "QUILMDiskHealthUpdate", Trackers::Both},
    {QUILM_TYPE_QUILM_MASTER, kAnyOwner, "primary", "QUILMMasterUpdate", Trackers::None, &Self::UponMaster},
    {QUILM_TYPE_DISK_CAPACITY_TIER, kThisHost, "disk capacity tier", "QUILMDiskCapTierUpdate", Trackers::StoragePool},
    {QUILM_TYPE_DISK_CAPACITY_TIER_STATUS, kThisHost, "disk capacity tier status", "QUILMDiskCapTierStatusUpdate",
     Trackers::StoragePool},
    {QUILM_TYPE_DISK_PERF_TIER, kThisHost, "disk perf tier", "QUILMDiskPerfTierUpdate", Trackers::StoragePool},
    {QUILM_TYPE_DISK_PERF_TIER_STATUS, kThisHost, "disk perf tier status", "QUILMDiskPerfTierStatusUpdate",
     Trackers::StoragePool},
}};

// Returns a copy under `_selfLock` instead of the provider lock, because event handlers call this
// on the directory's queue.
PEXAUUID DirectorySubscriptions::GetSelf() const {
    const Welmo::System::ScopedLock guard(_selfLock);
    return _self;
}

void DirectorySubscriptions::RefreshLocked() {
    // Reads the cached state. Callers that react to a change must invalidate the cache first, as
    // Resubscribe() does.
    if (_state->IsPexaEnabledCachedLocked()) {
        RegisterQuilmCallbacks();
    } else {
        UnregisterQuilmCallbacks();
    }
}

void DirectorySubscriptions::RegisterQuilmCallbacks() {
    bool isComplete = false;
    // This also runs if Subscribe() throws, so an exception leads to another attempt after 30 s
    // just like a failed subscription.
    const Welmo::OnExit end([&] {
        if (!isComplete) Resubscribe(_resubscribeLater);
    });
    isComplete = Subscribe();
}

void DirectorySubscriptions::Resubscribe(DelayedWork& when) {
    // The reference keeps this object alive until the timer's work has run. The work takes the
    // provider lock on its own, so event handlers can request it without holding that lock.
    when.Request([self = Ref<DirectorySubscriptions>(this)] {
        const ProviderGuard guard(self->_lock);
        try {
            // Without this, RefreshLocked() would decide by the state that was cached before the
            // subscription ended.
            self->_state->InvalidateAllLocked();
            self->RefreshLocked();
        } catch (const std::exception& e) {
            self->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
            // The exception may have come before RegisterQuilmCallbacks() could arrange its own
            // retry, for example while the state was read.
            self->Resubscribe(self->_resubscribeLater);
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
        // Handlers compare entries with this uuid, so store it before the loop below subscribes.
        // The inner scope releases the lock before events can need it.
        const Welmo::System::ScopedLock guard(_selfLock);
        _self = self;
    }
    // Other node types need no subscriptions. Returning true prevents a retry every 30 s.
    if (_kernel->GetNodeType() != KelmCtl::Pexa::DATA_NODE) return true;
    const bool isStretched = KelmCtl::Pexa::PexaUtil::IsInStretchedClusterModeVsi();
    _logger->Log(Welmo::LEVEL_INFO, "Subscribe membership update on data node");
    bool isComplete = true;
    for (std::size_t i = 0; i < kRowCount; ++i) {
        const Row& row = kRows[i];
        // This is checked at each refresh, so the subscription also ends when the cluster is no
        // longer stretched.
        if (row.entryType == QUILM_TYPE_DOBM_OBJECT && !isStretched) {
            _subscriptions[i].Unsubscribe();
            continue;
        }
        QuilmQuery query = row.onlyOwned ? OwnEntries(row.entryType) : AllEntries(row.entryType);
        if (row.entryType == QUILM_TYPE_NODE_FAULT_DOMAIN) query = WithFlags(query, 0x28);
        // Each subscription keeps a reference to this object until its last event.
        const KELM_ReturnStatus status = _subscriptions[i].Subscribe(
            query,
            [self = Ref<DirectorySubscriptions>(this), &row, isFirstEvent = true](const EntryEvent& event) mutable {
                // This runs after Handle(), even if that throws, so the components see the final
                // event before the renewal is requested. `isFirstEvent` belongs to this one
                // subscription. For example, KELM_IS_DISABLED as the first event leads to a wait
                // of 30 s, but after a successful first event it leads to a renewal after 0 s.
                const Welmo::OnExit renew([&] {
                    // The subscription can end because the directory restarts, or because the host leaves the cluster
                    // and joins it again. If the first event already ends it, the directory is still unavailable, so
                    // wait before trying again.
                    if (event.status == KELM_IS_DISABLED) {
                        self->Resubscribe(isFirstEvent ? self->_resubscribeLater : self->_resubscribe);
                    }
                    isFirstEvent = false;
                });
                self->Handle(row, event);
            });
        // KELM_EXISTS means that an earlier pass has already created this subscription, so a
        // repeated pass only fills the gaps.
        if (status == KELM_OK || status == KELM_EXISTS) continue;
        _logger->Log(Welmo::LEVEL_ERROR, "Error subscribing for %1 updates: %2", row.entries,
                     KelmStatusToString(status));
        // Continue with the other rows, so that one failing type doesn't hold back the rest.
        isComplete = false;
    }
    return isComplete;
}

void DirectorySubscriptions::UnregisterQuilmCallbacks() {
    // A waiting retry has no purpose once the subscriptions are ended on purpose.
    _resubscribeLater.Cancel();
    for (EntrySubscription& subscription : _subscriptions) subscription.Unsubscribe();
}

void DirectorySubscriptions::Stop() {
    // Stop the timers before ending the subscriptions. In the opposite order, a retry that runs in
    // between could create them again.
    _resubscribe.Stop();
    _resubscribeLater.Stop();
    UnregisterQuilmCallbacks();
}

void DirectorySubscriptions::Handle(const Row& row, const EntryEvent& event) {
    const bool isDecommission =
        row.entryType == QUILM_TYPE_DISK_DECOM_STATE || row.entryType == QUILM_TYPE_NODE_DECOM_STATE;
    // This stays in scope until the function returns, so that it covers the trackers and the
    // handler.
    const auto opId =
        isDecommission ? GetDecomEntryOpIds(event, row.name) : PyCppArdel::OpIdOnStack::ForEvent(row.name);
    // The trackers only deal with this host. Rows with `onlyOwned` need no comparison, and an
    // event without an entry has no uuid to compare, so both pass. For example, the node entry of
    // another host skips the trackers but still reaches UponNode().
    if (row.onlyOwned || event.entry == nullptr || event.entry->uuid == GetSelf()) {
        const bool isForBoth = row.trackers == Trackers::Both;
        if (isForBoth || row.trackers == Trackers::StoragePool) {
            _capacity->hostSingleTier->UponQuilmEntryUpdate(row.entryType, event);
        }
        if (isForBoth || row.trackers == Trackers::DiskGroups) {
            _capacity->host->UponQuilmEntryUpdate(row.entryType, event);
        }
    }
    if (row.handler != nullptr) (this->*row.handler)(event);
}

void DirectorySubscriptions::UponMembership(const EntryEvent& event) {
    _announcements->PostMembershipUpdate(event.status);
}

void DirectorySubscriptions::UponNode(const EntryEvent& event) { _announcements->PostNodeUpdate(event.status); }

void DirectorySubscriptions::UponHostname(const EntryEvent& event) { _announcements->PostHostnameUpdate(event.status); }

// The row covers the disks of all hosts, so the receiver also gets this host's uuid.
void DirectorySubscriptions::UponDisk(const EntryEvent& event) { _capacityEvents->UponDiskEntry(event, GetSelf()); }

void DirectorySubscriptions::UponDiskDecommission(const EntryEvent& event) {
    _decommissioning->QUILMDiskDecommEntryUpdate(event);
}

void DirectorySubscriptions::UponNodeDecommission(const EntryEvent& event) {
    // Pass on the entry before announcing the changed shape, because `clusterShape` receives no
    // event and can't learn from it which node is affected.
    _handlers.nodeDecommission(event);
    _handlers.clusterShape();
}

// The entry's content isn't needed: the callback takes no arguments and is called for every event
// of this row.
void DirectorySubscriptions::UponFaultDomain(const EntryEvent&) { _handlers.clusterShape(); }

void DirectorySubscriptions::UponLocalObject(const EntryEvent& event) { _handlers.localObject(event); }

void DirectorySubscriptions::UponMaster(const EntryEvent& event) {
    // Read the uuid once, so that both trackers judge the event by the same value.
    const PEXAUUID self = GetSelf();
    _capacity->cluster->UponMasterUpdate(event, self);
    _capacity->clusterSingleTier->UponMasterUpdate(event, self);
    _capability->UponMasterUpdate(event);
}

}  // namespace Hostsvc
