/*
 * Follows the directory entries of watched objects and passes changes of their status to the host
 * agent. An entry's events queue the object for the reading queue, and a changed status waits in
 * `_unpublished` until a timer lets the publishing queue send it. Failed subscriptions and reads
 * share one retry timer, while refused messages wait for the next publishing round. `_lock` guards
 * the shared maps, flags and callbacks, and is released before calls to the directory, the host
 * agent or a callback. A watch's number ties late events and read results to the watch that caused
 * them.
 */
#include "provider/monitors/object_states.h"

#include <vector>

#include "platform/kernel_control/switches.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread.h"
#include "provider/agent_connection/notifications.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::System::ScopedLock;

namespace {

constexpr const char* kName = "ObjectMonitor";

Ref<Welmo::System::WorkQueue> GetQueue(const char* name) {
    return Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({name, 16, 1});
}

/// Returns true if the object has no owner because its cluster is choosing a new one. A cluster without a membership
/// entry isn't running, and doesn't choose owners.
bool IsBetweenOwners(const QUILMEntryHeader& entry, const PEXAUUID& cluster) {
    // An entry that still names an owner isn't between owners, even if that owner has failed.
    if (!entry.owner.IsZero()) return false;
    // Errors count as a membership entry, too, so a failed lookup doesn't make the object look
    // inaccessible.
    return HeaderWalk(AllEntries(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, cluster)).Find() != KELM_NOT_FOUND;
}

void LogLostDedupData(const PEXAUUID& object, uint32_t state) {
    constexpr uint32_t kDedupDataLost = 0x10000 | 0x2;
    // Both bits of the mask 0x10002 must be set, so 0x10000 alone logs nothing.
    if ((state & kDedupDataLost) != kDedupDataLost || !MainLog().IsEnabled(Welmo::LEVEL_VERBOSE)) return;
    try {
        if (!KelmCtl::Pexa::PexaUtil::IsPexa2GlobalDedupVornelEnabled()) return;
        MainLog().Log(Welmo::LEVEL_VERBOSE, "Deduplicated data is unavailable on '%1': %2", FormatUuidLogArg(&object),
                      state);
    } catch (const std::exception&) {  // if the state of deduplication is unknown, the log message is omitted
    }
}

/// Reads the status of an object from the cluster directory. Returns KELM_ALREADY_IN_PROGRESS if another node is taking
/// over the object. Leaves `status` unchanged on failure.
KELM_ReturnStatus ReadObjectState(const PEXAUUID& cluster, const PEXAUUID& object, PexaObjectStatus& status) {
    QuilmFullEntry entry;
    const KELM_ReturnStatus found = FindConfigStatus(object, cluster, entry);
    if (found == KELM_ALREADY_IN_PROGRESS) {
        MainLog().Log(Welmo::LEVEL_INFO, "ObjectMonitor: Owner transfer is in progress for '%1'",
                      FormatUuidLogArg(&object));
        return found;
    }
    if (found != KELM_OK) {
        MainLog().Log(Welmo::LEVEL_WARNING, "ObjectMonitor: Failed to find CONFIG entry for '%1': %2",
                      FormatUuidLogArg(&object), KelmStatusToString(found));
        // A missing entry is the one failure that means deletion. Others, such as a timeout, say
        // nothing about the object, so the caller gets the error, keeps the last known status and
        // tries again.
        if (found != KELM_NOT_FOUND) return found;
        status = {.isDeleted = true};
        return KELM_OK;
    }
    // An unhealthy entry with a named owner means inaccessible, whatever its state word says.
    // Without an owner, the word still counts: 0x7 gives accessible if the cluster has a
    // membership entry.
    if (!entry->IsHealthy()) {
        if (!IsBetweenOwners(*entry, cluster)) {
            MainLog().Log(Welmo::LEVEL_WARNING, "ObjectMonitor: Owner '%1' is unhealthy for '%2'",
                          FormatUuidLogArg(&entry->owner), FormatUuidLogArg(&object));
            status = {};
            return KELM_OK;
        }
        MainLog().Log(Welmo::LEVEL_INFO, "ObjectMonitor: null owner of '%1', assume owner transfer is in progress.",
                      FormatUuidLogArg(&object));
    }
    QuilmPayload<PexaConfigurationPolicyState> record;
    if (const KELM_ReturnStatus read = record.Read(*entry)) {
        MainLog().Log(Welmo::LEVEL_WARNING, "ObjectMonitor: Failed to unmarshal policy state for '%1': %2",
                      FormatUuidLogArg(&object), KelmStatusToString(read));
        return read;
    }
    const ObjectPolicyState state = ObjectPolicyState::FromWord(record->state);
    if (!state.isAccessible) LogLostDedupData(object, record->state);
    // For example, the words 0x7 and 0x3 give accessible, but 0x5 and 0x27 (0x7 plus 0x20) don't.
    status = {.isAccessible = state.CanBeReached()};
    return KELM_OK;
}

// Receivers tell the two booleans apart by their position, so their order must not change: {true,
// false} is accessible, {false, true} is deleted, and {false, false} is inaccessible. The list
// ascends by uuid, like the map.
Ref<PexaObjectStateMonitor::StatusChanges> MakeStatusChanges(const std::map<PEXAUUID, PexaObjectStatus>& statuses) {
    Ref<PexaObjectStateMonitor::StatusChanges> changes(new PexaObjectStateMonitor::StatusChanges);
    for (const auto& [object, status] : statuses) {
        const Ref<Ardel::Array<bool>> bits(new Ardel::Array<bool>);
        bits->push_back(status.isAccessible);
        bits->push_back(status.isDeleted);
        const Ref<Ardel::KeyAnyValue> change(new Ardel::KeyAnyValue);
        change->key = PexaUuidToText(object);
        change->value = bits.Get();
        changes->push_back(change);
    }
    return changes;
}

}  // namespace

PexaObjectStateMonitor* PexaObjectStateMonitor::GetInstance() {
    // The monitor is never destroyed, so timers, work items and subscriptions can keep using
    // `this`.
    static auto* const monitor = new PexaObjectStateMonitor;
    return monitor;
}

PexaObjectStateMonitor::PexaObjectStateMonitor()
    : _logger(Logger::CreateLogger(Logger::sDefaultLogger, kName)),
      _reading(GetQueue("pexamgmtd.ObjectMonitor.Reading")),
      _publishing(GetQueue("pexamgmtd.ObjectMonitor")) {}

void PexaObjectStateMonitor::Init() {
    {
        const ScopedLock guard(_lock);
        _isInitDue = true;
    }
    // Skips the 5 s timer, so that the first attempt starts without delay. The flag must be set
    // before, because PublishInit() does nothing without it.
    _publishing->Post([this] { PublishObjectChanges(); });
}

// ---- Subscribing to the directory entries of watched objects

void PexaObjectStateMonitor::WatchObject(const PEXAUUID& cluster, const PEXAUUID& object) {
    Watch added;
    {
        const ScopedLock guard(_lock);
        Watch& watch = _watches[object];
        // A repeated call keeps the existing subscription and its cluster. If no status is known
        // yet, nothing needs to be recorded here, because the first successful read will differ
        // from the empty status.
        if (++watch.count > 1) {
            if (watch.status) RecordObjectChange(object, *watch.status);
            return;
        }
        // Numbers start at 1, so that Read() can use 0 for "no subscribed watch".
        watch.number = ++_lastWatch;
        watch.cluster = cluster;
        watch.subscription = std::make_shared<EntrySubscription>();
        added = watch;
    }
    // Works on a copy without the lock, because the event handler takes the same lock.
    SubscribeToObject(object, added);
}

// Another thread may still be subscribing to the object. That thread shares ownership of the subscription, so the
// subscription ends when the thread is done.
void PexaObjectStateMonitor::UnwatchObject(const PEXAUUID& /*cluster*/, const PEXAUUID& object) {
    // Declared outside the locked block, so that the subscription is released after the lock.
    Watch ended;
    {
        const ScopedLock guard(_lock);
        const auto known = _watches.find(object);
        if (known == _watches.end()) return;
        ended = std::move(known->second);
        _watches.erase(known);
    }
    // The last argument is the number of additional watches that end, too: after three calls of
    // WatchObject() it is 2.
    _logger->Log(Welmo::LEVEL_VERBOSE, "Disabled object monitor for '%1', watched: %2, watchedCnt: %3",
                 FormatUuidLogArg(&object), false, ended.count - 1);
}

void PexaObjectStateMonitor::SubscribeToObject(const PEXAUUID& object, const Watch& watch) {
    const QuilmQuery query = WithFlags(EntryOf(QUILM_TYPE_CONFIG_STATUS, object, watch.cluster), 0x28);
    // Remains a failure if the guarded code throws before Subscribe() returns, so that case is
    // retried as well.
    KELM_ReturnStatus status = KELM_FAILURE;
    Welmo::System::RunGuarded(kName, [&] {
        const PexaQuilmUtil::QuilmUtil directory;
        // Captures copies, because events can arrive after the caller's `watch` is gone.
        status = watch.subscription->Subscribe(query, [this, object, number = watch.number](const EntryEvent& event) {
            QuilmConfigStatusUpdate(object, number, event.cluster, event.status);
        });
    });
    // KELM_EXISTS means that another thread has subscribed with the same subscription object in
    // the meantime. Success doesn't set `isSubscribed` yet; the KELM_IS_ENABLED event does.
    if (status == KELM_OK || status == KELM_EXISTS) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Enabled object monitor for '%1'", FormatUuidLogArg(&object));
        return;
    }
    _logger->Log(Welmo::LEVEL_ERROR, "Failed to watch object '%1': %2", FormatUuidLogArg(&object),
                 KelmStatusToString(status));
    RetryLater();
}

void PexaObjectStateMonitor::QuilmConfigStatusUpdate(const PEXAUUID& object, uint64_t watch, const PEXAUUID& cluster,
                                                     KELM_ReturnStatus status) {
    const ScopedLock guard(_lock);
    const auto known = _watches.find(object);
    // An event with an old number must not change the current watch. Otherwise the end of an
    // earlier subscription would mark the new one as ended.
    if (known != _watches.end() && known->second.number == watch &&
        (status == KELM_IS_ENABLED || status == KELM_IS_DISABLED)) {
        known->second.isSubscribed = status == KELM_IS_ENABLED;
        known->second.cluster = cluster;
        // Forgetting the status makes the next successful read count as a change, so the host
        // agent hears the status again after an interruption, even if it is the same.
        known->second.status.reset();
        if (status == KELM_IS_DISABLED) RetryLater();  // the directory has ended the subscription, so subscribe again
    }
    // Also needed for events of ended watches, because Read() then tells the callback that the
    // subscription is over.
    ReadLater(object, cluster);
}

void PexaObjectStateMonitor::RetryLater() {
    _retry.Request([this] { RetryFailures(); });
}

void PexaObjectStateMonitor::RetryFailures() {
    std::vector<std::pair<PEXAUUID, Watch>> unsubscribed;
    {
        const ScopedLock guard(_lock);
        for (const auto& [object, watch] : _watches) {
            // Also true for a watch that another thread is subscribing right now. The second
            // attempt is harmless, because SubscribeToObject() accepts KELM_EXISTS.
            if (!watch.isSubscribed) {
                unsubscribed.emplace_back(object, watch);
            } else if (watch.hasReadFailed) {
                ReadLater(object, watch.cluster);
            }
        }
    }
    // Remembers for each cluster whether it is ready. Thousands of objects may belong to the same cluster, so check it
    // only once.
    std::map<PEXAUUID, bool> clusters;
    for (const auto& [object, watch] : unsubscribed) {
        const auto [cluster, isNew] = clusters.try_emplace(watch.cluster);
        if (isNew) cluster->second = CheckClusterReady(watch.cluster) == KELM_OK;
        if (cluster->second) {
            // The copied watch shares ownership of the subscription, so UnwatchObject() can run
            // meanwhile. The subscription then ends when `unsubscribed` is destroyed.
            SubscribeToObject(object, watch);
        } else {
            RetryLater();
        }
    }
}

// ---- Reading the status of watched objects

void PexaObjectStateMonitor::ReadLater(const PEXAUUID& object, const PEXAUUID& cluster) {
    // A filled map means that a work item is already waiting, and that item will take the whole
    // map. If 300 events arrive before it runs, it is posted once, and each object is read once.
    if (_objectsToRead.empty()) _reading->Post([this] { ReadChangedObjects(); });
    _objectsToRead[object] = cluster;
}

void PexaObjectStateMonitor::ReadChangedObjects() {
    std::map<PEXAUUID, PEXAUUID> changed;
    ConfigStatusCallback callback;
    {
        const ScopedLock guard(_lock);
        // Emptying the map under the lock makes the next event post a new work item, so changes
        // during the reads below aren't lost.
        changed.swap(_objectsToRead);
        callback = _configStatusCallback;
    }
    for (const auto& [object, cluster] : changed) Read(object, cluster, callback);
}

void PexaObjectStateMonitor::Read(const PEXAUUID& object, PEXAUUID cluster, const ConfigStatusCallback& callback) {
    // Captures `cluster` by reference, so the callback sees the corrected cluster from below.
    const auto report = [&](bool isSubscribed) {
        _logger->Log(Welmo::LEVEL_TRIVIA, "ExecuteObjConfigStatusCallback object %1, cluster %2, ontrack %3",
                     FormatUuidLogArg(&object), FormatUuidLogArg(&cluster), isSubscribed);
        if (callback) Welmo::System::RunGuarded(kName, [&] { callback(object, cluster, isSubscribed); });
    };
    uint64_t number = 0;
    {
        const ScopedLock guard(_lock);
        const auto watch = _watches.find(object);
        if (watch != _watches.end() && watch->second.isSubscribed) {
            number = watch->second.number;
            cluster = watch->second.cluster;  // the event may come from an earlier watch in another cluster
        }
    }
    // Without a subscription, the entry isn't read: in a cluster that the host has left, a missing
    // entry would look like a deletion.
    if (number == 0) return report(false);
    PexaObjectStatus status;
    const KELM_ReturnStatus result = ReadObjectState(cluster, object, status);
    {
        const ScopedLock guard(_lock);
        const auto known = _watches.find(object);
        // The lock was free during the read, so the watch may have been removed or replaced. The
        // result is then dropped.
        if (known != _watches.end() && known->second.number == number) {
            Watch& watch = known->second;
            watch.hasReadFailed = result != KELM_OK;
            if (watch.hasReadFailed) {
                // This includes owner transfers, which are read again until they end. That is how
                // a deletion during a move is noticed.
                RetryLater();
            } else if (watch.status != status) {
                watch.status = status;
                RecordObjectChange(object, status);
            }
        }
    }
    // During a transfer, the callback has to wait for a later read.
    if (result != KELM_ALREADY_IN_PROGRESS) report(true);
}

// ---- Sending changes to the host agent

void PexaObjectStateMonitor::RecordObjectChange(const PEXAUUID& object, const PexaObjectStatus& status) {
    // Replaces a status that hasn't been sent yet, so the host agent receives just the latest one.
    _unpublished[object] = status;
    PublishLater();
}

void PexaObjectStateMonitor::PublishLater() {
    // The timer only posts the work, so that publishing stays on its queue, one round at a time.
    _publish.Request([this] { _publishing->Post([this] { PublishObjectChanges(); }); });
}

void PexaObjectStateMonitor::PublishInit() {
    {
        const ScopedLock guard(_lock);
        if (!_isInitDue) return;
    }
    try {
        Hostsvc::UpdateQuaydProperty("vm.objectMonitor.init", nullptr);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Fail to send init msg to quayd: %1", e);
        // `_isInitDue` is still set, so the next round tries again. Waiting statuses are sent in
        // this round nevertheless.
        return PublishLater();
    }
    const ScopedLock guard(_lock);
    _isInitDue = false;
    // The host agent may have discarded everything that it received before this message, so send all statuses again.
    for (const auto& [object, watch] : _watches) {
        if (watch.status) _unpublished[object] = *watch.status;
    }
}

void PexaObjectStateMonitor::PublishObjectChanges() {
    constexpr size_t kMaxBatch = 300;
    PublishInit();
    // Refused statuses are kept aside until the loop ends. Putting them back at once would make
    // the loop send them again without a pause.
    Statuses refused;
    for (bool isLast = false; !isLast;) {
        Statuses batch;
        {
            const ScopedLock guard(_lock);
            // Decided before the batch is taken: with 650 waiting statuses, the batches have 300,
            // 300 and 50 entries, and exactly 300 need one batch. Changes that arrive during the
            // last batch have their own timer request.
            isLast = _unpublished.size() <= kMaxBatch;
            while (!_unpublished.empty() && batch.size() < kMaxBatch) {
                batch.insert(batch.end(), _unpublished.extract(_unpublished.begin()));
            }
        }
        if (batch.empty()) break;
        const bool isAccepted = Publish(batch);
        // If an earlier batch with the same objects was refused, its statuses are outdated now, and must not be sent
        // again.
        for (const auto& [object, status] : batch) refused.erase(object);
        if (!isAccepted) refused.merge(batch);
    }
    if (refused.empty()) return;
    const ScopedLock guard(_lock);
    _unpublished.merge(refused);  // keeps newer statuses that are already waiting
    PublishLater();
}

// Returns false only if the host agent didn't accept the message. A failure in the callback
// doesn't count, because sending the statuses again wouldn't help.
bool PexaObjectStateMonitor::Publish(const Statuses& changes) {
    const Ref<StatusChanges> published = MakeStatusChanges(changes);
    try {
        Hostsvc::UpdateQuaydProperty("vm.objectMonitor.objStatusChanged", published.Get());
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to publish object status changes: %1", e);
        return false;
    }
    StatusCallback callback;
    size_t watched = 0;
    {
        const ScopedLock guard(_lock);
        callback = _statusCallback;
        watched = _watches.size();
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "Published %1 changes to quayd, %2 objects are monitored", changes.size(),
                 watched);
    if (callback) Welmo::System::RunGuarded(kName, [&] { callback(*published); });
    return true;
}

void PexaObjectStateMonitor::SetObjStatusCallback(const StatusCallback& callback) {
    StatusCallback previous = callback;  // destroyed after the lock is released
    const ScopedLock guard(_lock);
    _statusCallback.swap(previous);
}

void PexaObjectStateMonitor::SetObjConfigStatusCallback(const ConfigStatusCallback& callback) {
    ConfigStatusCallback previous = callback;
    const ScopedLock guard(_lock);
    _configStatusCallback.swap(previous);
    if (!callback) return;
    for (const auto& [object, watch] : _watches) {
        // Objects without a subscription are skipped, because Read() would report them as ended.
        // The event that enables their subscription will lead to a call.
        if (watch.isSubscribed) ReadLater(object, watch.cluster);
    }
}
