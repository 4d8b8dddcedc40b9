/*
 * Adds up the capacities that a cluster's hosts publish and, while this host leads the cluster,
 * publishes the total. UponMasterUpdate and CheckMaster find out who leads, and SetMaster starts
 * or stops the subscription to the hosts' entries accordingly. Events of that subscription change
 * one host in the cache or reload it through RestoreCache, and CheckAndPublish then decides
 * whether the total may be written. A delayed remediation compares the published entry with the
 * total and replaces it if it's outdated. Many failures end in RetryLater, which runs CheckMaster
 * again.
 */
#include "provider/capacity/cluster_tracker.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/clock.h"
#include "provider/directory/entries.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace PexaCapacity {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using HostCtl::Lib::Pexa::PexaCtlException;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

// The two overloads pick the kernel call by the type of the record, so QuilmUpdateCapacityEntry is
// the same for both kinds of cluster.
void Write(const PEXAUUID& cluster, const QuilmClusterCapacity& record) {
    PexaUtil::UpdateClusterCapacity(cluster, record);
}
void Write(const PEXAUUID& cluster, const QuilmClusterCapacitySingleTier& record) {
    PexaUtil::UpdateClusterCapacitySingleTier(cluster, record);
}

}  // namespace

// Keeps `total` equal to the sum of all records in `hosts` without adding them up again. A missing
// record counts as zeros: if the total is 30 and a host goes from 10 to 7, the total becomes 27;
// if that host then disappears, it becomes 20. Returns false if an unknown host has no capacity,
// because nothing changes then.
template <class Kind>
bool ClusterTracker<Kind>::Cache::Set(const PEXAUUID& host, const std::optional<HostRecord>& capacity) {
    const auto known = hosts.find(host);
    if (known == hosts.end() && !capacity) return false;
    // This must come before `hosts` is changed, because it needs the host's old record.
    AddDifference(total, known != hosts.end() ? known->second : HostRecord{}, capacity.value_or(HostRecord{}));
    if (capacity) {
        hosts[host] = *capacity;
    } else {
        // `known` is valid here: an unknown host without capacity has already left the method
        // above.
        hosts.erase(known);
    }
    return true;
}

template <class Kind>
typename Kind::Record ClusterTracker<Kind>::GetQuilmCapacityEntry() const {
    return _cache.Read([](const Cache& cache) { return cache.total; });
}

template <class Kind>
void ClusterTracker<Kind>::QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const Record& record) {
    if (_isMaster) Write(cluster, record);  // if this host is no longer the leader, the new leader writes the entry
}

template <class Kind>
PEXAUUID ClusterTracker<Kind>::GetCluster() const {
    const ScopedLock guard(_clusterLock);
    return _cluster;
}

template <class Kind>
void ClusterTracker<Kind>::RetryLater() {
    // The reference keeps the tracker alive for as long as the request holds the callback.
    _retry.Request([self = Ref<ClusterTracker>(this)] { self->CheckMaster(); });
}

template <class Kind>
void ClusterTracker<Kind>::Stop() {
    // The flag is cleared first, so that a publication that is still under way no longer writes.
    // The timers stop before the subscription ends, because CheckMaster could subscribe again.
    _isMaster = false;
    _retry.Stop();
    _remediation.Stop();
    _subscription.Unsubscribe();
}

template <class Kind>
void ClusterTracker<Kind>::UponMasterUpdate(const EntryEvent& event, const PEXAUUID& self) {
    const auto& [entry, cluster, status] = event;
    constexpr const char* kName = "UponMasterUpdate";
    {
        // The cluster is stored before the switch, because CheckMaster reads it. The lock's scope
        // ends before that, since GetCluster takes the same lock. A zero UUID means that there is
        // no cluster.
        const ScopedLock guard(_clusterLock);
        _cluster = status == KELM_IS_DISABLED ? PEXAUUID{} : cluster;
    }
    switch (status) {
        case KELM_OK:
            if (entry->uuid != self) CheckMasterLater();
            SetMaster(cluster, entry->uuid == self);
            return;
        // After an overflow, events may be missing, so the kernel is asked directly, just as at
        // the start.
        case KELM_EOVERFLOW:
            this->_logger->Log(Welmo::LEVEL_WARNING, "%1 returnStatus: %2", kName, KelmStatusToString(status));
            [[fallthrough]];
        case KELM_IS_ENABLED:
            CheckMasterLater();
            return CheckMaster();
        // Without a leader entry this host keeps its present role until the later check.
        case KELM_NOT_FOUND:
            this->_logger->Log(Welmo::LEVEL_INFO, "%1 returnStatus: %2", kName, KelmStatusToString(status));
            return CheckMasterLater();
        case KELM_IS_DISABLED:
            // No check is needed for a cluster that the host has left, so the pending one is
            // dropped.
            _retry.Cancel();
            SetMaster(cluster, false);
            return;
        default:
            return;
    }
}

template <class Kind>
void ClusterTracker<Kind>::CheckMasterLater() {
    // Drops an earlier request, so that the next check is timed from this event.
    _retry.Cancel();
    RetryLater();
}

template <class Kind>
void ClusterTracker<Kind>::CheckMaster() {
    const PEXAUUID cluster = GetCluster();
    if (cluster.IsZero()) return;
    try {
        PEXAUUID leader;
        const bool isMaster = PexaUtil::IsLocalHostQuilmMaster(cluster, leader);
        if (cluster != GetCluster()) return;  // the host has moved to another cluster in the meantime
        if (SetMaster(cluster, isMaster)) {
            RetryLater();  // the kernel's response may have been outdated, so check again
        } else if (isMaster) {
            // This host was already the leader. If it's still subscribed, this reloads the cache;
            // if an earlier attempt to subscribe failed, this is the next attempt.
            StartHostCapacitySubscription(cluster);
        }
    } catch (const std::exception& e) {
        this->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
        RetryLater();
    }
}

template <class Kind>
bool ClusterTracker<Kind>::SetMaster(const PEXAUUID& cluster, bool isMaster) {
    // The old value is swapped out in one step. If two threads report at the same time that this
    // host leads, only one of them sees the change and starts the subscription.
    const bool wasMaster = _isMaster.exchange(isMaster);
    if (wasMaster && !isMaster) StopHostCapacitySubscription();
    if (!wasMaster && isMaster) StartHostCapacitySubscription(cluster);
    return isMaster != wasMaster;
}

template <class Kind>
void ClusterTracker<Kind>::StartHostCapacitySubscription(const PEXAUUID& cluster) {
    this->_logger->Log(Welmo::LEVEL_INFO, "%1", Kind::kStart);
    const QuilmQuery query = WithFlags(AllEntries(Kind::HostInfo::kType, cluster), 0x28);
    const KELM_ReturnStatus status = _subscription.Subscribe(
        query, [self = Ref<ClusterTracker>(this)](const EntryEvent& event) { self->UponHostCapacityUpdate(event); });
    if (status == KELM_EXISTS) return RestoreCache(cluster);  // already subscribed, so only read all entries again
    if (status != KELM_OK) {
        this->_logger->Log(Welmo::LEVEL_ERROR, "Error subscribing for host capacity updates: %1",
                           KelmStatusToString(status));
        return RetryLater();
    }
    // A new leader publishes once without comparing first, even if the entry in the directory
    // already has the right total.
    RemediateLater(cluster, true);
}

template <class Kind>
void ClusterTracker<Kind>::StopHostCapacitySubscription() {
    this->_logger->Log(Welmo::LEVEL_INFO, "%1", Kind::kStop);
    // Nothing may be published from now on. The cache keeps its old numbers, but they stay unused
    // until RestoreCache has rebuilt it and sets the flag again.
    _isComplete = false;
    _subscription.Unsubscribe();
    _remediation.Cancel();
}

template <class Kind>
void ClusterTracker<Kind>::UponHostCapacityUpdate(const EntryEvent& event) {
    const auto& [entry, cluster, status] = event;
    switch (status) {
        case KELM_IS_ENABLED:
        // Lost events can't be made up for one by one, so all entries are read again, as at the
        // start of the subscription.
        case KELM_EOVERFLOW:
            return RestoreCache(cluster);
        case KELM_IS_DISABLED:
            // The flag is cleared before the cache, so that the total of an emptied cache isn't
            // published as the cluster's capacity.
            _isComplete = false;
            _cache.Clear();
            return this->Reset();
        case KELM_OK:
        case KELM_NOT_FOUND:
            break;
        default:
            return;
    }
    // The work is split in two: `read` fetches the entry, and the function that it returns applies
    // the result to the cache. It holds copies of the header and the cluster, so it doesn't depend
    // on the event.
    const auto read = [this, cluster = event.cluster, header = *entry, status = event.status] {
        typename Kind::HostInfo info;
        // If the entry was deleted, `info` stays as constructed and has no capacity, so Set
        // removes the host from the total.
        const KELM_ReturnStatus result =
            status == KELM_OK ? RetrieveFullQuilmEntry(header, cluster, info) : KELM_NOT_FOUND;
        // An entry that can't be read isn't the same as a deleted one. The host keeps its last
        // known capacity, and nothing is published for this event.
        const bool isKnown = result == KELM_OK || result == KELM_NOT_FOUND;
        if (!isKnown) {
            this->_logger->Log(Welmo::LEVEL_ERROR, "%1 type: %2 uuid: %3 status: %4", "UponHostCapacityUpdateOK",
                               QuilmEntryTypeToString(Kind::HostInfo::kType), FormatUuidLogArg(&header.uuid),
                               KelmStatusToString(result));
            if (IsWorthRetrying(result)) RetryLater();
        }
        return [=](Cache& cache) { return isKnown && cache.Set(header.uuid, info.capacity); };
    };
    if (_cache.Update(read)) CheckAndPublish(cluster, false);
}

template <class Kind>
void ClusterTracker<Kind>::RestoreCache(const PEXAUUID& cluster) {
    KELM_ReturnStatus status = KELM_OK;
    const bool isRebuilt = _cache.Rebuild([&](Cache& cache) {
        HeaderWalk hosts(AllEntries(Kind::HostInfo::kType, cluster));
        while (hosts.Next()) {
            typename Kind::HostInfo info;
            if (IsWorthRetrying(RetrieveFullQuilmEntry(*hosts, cluster, info))) RetryLater();
            cache.Set(hosts->uuid, info.capacity);
        }
        // Next returns false both at the end of the entries and after an error, so only the status
        // tells them apart.
        status = hosts.GetStatus();
    });
    if (!isRebuilt) return;
    if (status != KELM_OK) {
        this->_logger->Log(Welmo::LEVEL_WARNING, "%1 Failed in traversing quilm host entry: %2", "RestoreCache",
                           KelmStatusToString(status));
        RetryLater();
    }
    // The flag must be set before CheckAndPublish, which otherwise returns without doing anything.
    _isComplete = true;
    this->Reset();
    CheckAndPublish(cluster, false);
}

template <class Kind>
void ClusterTracker<Kind>::CheckAndPublish(const PEXAUUID& cluster, bool force) {
    // Only the leader may publish, and only after the hosts' entries have been loaded, because the
    // total would otherwise lack some hosts.
    if (!_isMaster || !_isComplete) return;
    try {
        this->CheckAndPublishQuilmCapacityEntry(cluster, force);
    } catch (const std::exception& e) {  // thrown if an option can't be read
        this->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
        RetryLater();
    }
}

template <class Kind>
void ClusterTracker<Kind>::UponClusterCapacityUpdate(const PEXAUUID& cluster) {
    if (!_isMaster) return;
    if (cluster != GetCluster()) return;  // this host only uses that cluster as a client
    // Without `force`, the entry is written only if IsEntryOutdated finds a reason.
    RemediateLater(cluster, false);
}

template <class Kind>
void ClusterTracker<Kind>::RemediateLater(const PEXAUUID& cluster, bool force) {
    const bool isNew = _remediation.Request(
        [self = Ref<ClusterTracker>(this), cluster, force] { self->RemediateOnTotalCapacityChange(cluster, force); });
    // Logs only new requests, so that a burst of updates doesn't fill the log.
    if (isNew) {
        this->_logger->Log(Welmo::LEVEL_INFO, "%1 Schedule capacity remediate timer.",
                           "ScheduleCapacityRemediateTimer");
    }
}

template <class Kind>
void ClusterTracker<Kind>::RemediateOnTotalCapacityChange(const PEXAUUID& cluster, bool force) {
    constexpr const char* kName = "RemediateOnTotalCapacityChange";
    try {
        PEXAUUID leader;
        // The request may have waited for a while, so the kernel is asked again whether this host
        // still leads.
        if (!PexaUtil::IsLocalHostQuilmMaster(cluster, leader)) {
            this->_logger->Log(Welmo::LEVEL_INFO, "%1 host is not master, return.", kName);
            return;
        }
        // With `force` the published entry isn't even read, so a problem with reading it can't
        // prevent the publication.
        const bool isToBePublished = force || IsEntryOutdated(cluster);
        this->_logger->Log(Welmo::LEVEL_INFO, "%1 Check the capacity can be published: %2", kName, isToBePublished);
        // The decision has been made here, so `force` is passed on as true in both cases.
        if (isToBePublished) CheckAndPublish(cluster, true);
    } catch (const std::exception& e) {
        this->_logger->Log(Welmo::LEVEL_ERROR, "%1 %2", kName, e);
        RetryLater();
    }
}

// Compares only totalRawCapacity; a difference in the other numbers doesn't make the entry
// outdated. Throws if the entry can't be looked up, which makes the caller retry later.
template <class Kind>
bool ClusterTracker<Kind>::IsEntryOutdated(const PEXAUUID& cluster) const {
    constexpr int64_t kLongAgoSeconds = 600;
    EntryWalk entry(EntryOf(Kind::kType, cluster, cluster));
    const KELM_ReturnStatus status = entry.Find();
    if (status == KELM_NOT_FOUND) return true;  // the entry was deleted, so it must be written again
    if (status != KELM_OK) {
        throw PexaCtlException(
            Welmo::Format("Failed to get required cluster capacity entry %1 for clusterUuid: %2 "
                          "with error: %3",
                          QuilmEntryTypeToString(Kind::kType), FormatUuidLogArg(&cluster), KelmStatusToString(status)));
    }
    QuilmPayload<Record> payload;
    if (const KELM_ReturnStatus damage = payload.Read(*entry)) {
        this->_logger->Log(Welmo::LEVEL_WARNING, "%1 Failed to unmarshall cluster capacity entry %2: %3.",
                           "RemediateOnTotalCapacityChange", QuilmEntryTypeToString(Kind::kType),
                           KelmStatusToString(damage));
        // An entry that can't be decoded is useless to its readers, so it's replaced.
        return true;
    }
    const uint64_t published = payload->totalRawCapacity;
    const uint64_t present = GetQuilmCapacityEntry().totalRawCapacity;
    if (published == present) return false;
    const int64_t now = Welmo::Clock::UtcMicros() / 1'000'000;
    // A small difference is tolerated for ten minutes after the last publication. If that was 599
    // s ago, only a large change counts; from 600 s on, any difference does.
    return now - this->GetLastPublishTime() >= kLongAgoSeconds || this->IsLargeChange(published, present);
}

// The template's methods are defined in this source file, so each kind of cluster must be
// instantiated here, or the linker won't find them. A further kind with its own record type also
// needs an overload of Write.
template class ClusterTracker<TwoTierCluster>;
template class ClusterTracker<SingleTierCluster>;

}  // namespace PexaCapacity
