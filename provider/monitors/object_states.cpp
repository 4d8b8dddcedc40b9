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

/// An entry whose owner is gone and not yet named anew, in a cluster that is at work.
bool IsBetweenOwners(const QUILMEntryHeader& entry, const PEXAUUID& cluster) {
    if (!entry.owner.IsZero()) return false;
    return HeaderWalk(AllEntries(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, cluster)).Find() != KELM_NOT_FOUND;
}

void LogLostDedupData(const PEXAUUID& object, uint32_t state) {
    constexpr uint32_t kDedupDataLost = 0x10000 | 0x2;
    if ((state & kDedupDataLost) != kDedupDataLost || !MainLog().IsEnabled(Welmo::LEVEL_VERBOSE)) return;
    try {
        if (!KelmCtl::Pexa::PexaUtil::IsPexa2GlobalDedupVornelEnabled()) return;
        MainLog().Log(Welmo::LEVEL_VERBOSE, "Deduplicated data is unavailable on '%1': %2", FormatUuidLogArg(&object),
                      state);
    } catch (const std::exception&) {  // then nobody knows, and the line says nothing else
    }
}

/// KELM_ALREADY_IN_PROGRESS: another node is taking the object over. After any failure the status is untouched.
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
        if (found != KELM_NOT_FOUND) return found;
        status = {.isGone = true};
        return KELM_OK;
    }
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
    status = {.isAccessible = state.CanBeReached()};
    return KELM_OK;
}

Ref<PexaObjectStateMonitor::StatusChanges> MakeStatusChanges(const std::map<PEXAUUID, PexaObjectStatus>& statuses) {
    Ref<PexaObjectStateMonitor::StatusChanges> changes(new PexaObjectStateMonitor::StatusChanges);
    for (const auto& [object, status] : statuses) {
        const Ref<Ardel::Array<bool>> bits(new Ardel::Array<bool>);
        bits->push_back(status.isAccessible);
        bits->push_back(status.isGone);
        const Ref<Ardel::KeyAnyValue> change(new Ardel::KeyAnyValue);
        change->key = PexaUuidToText(object);
        change->value = bits.Get();
        changes->push_back(change);
    }
    return changes;
}

}  // namespace

PexaObjectStateMonitor* PexaObjectStateMonitor::GetInstance() {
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
    _publishing->Post([this] { PublishObjectChanges(); });
}

// ---- What is watched, and followed in the directory

void PexaObjectStateMonitor::WatchObject(const PEXAUUID& cluster, const PEXAUUID& object) {
    Watch added;
    {
        const ScopedLock guard(_lock);
        Watch& watch = _watches[object];
        if (++watch.count > 1) {
            if (watch.status) RecordObjectChange(object, *watch.status);
            return;
        }
        watch.number = ++_lastWatch;
        watch.cluster = cluster;
        watch.subscription = std::make_shared<EntrySubscription>();
        added = watch;
    }
    Follow(object, added);
}

// Whoever subscribes holds the subscription: should the object be unwatched meanwhile, it ends when they are through.
void PexaObjectStateMonitor::UnwatchObject(const PEXAUUID& /*cluster*/, const PEXAUUID& object) {
    Watch ended;
    {
        const ScopedLock guard(_lock);
        const auto known = _watches.find(object);
        if (known == _watches.end()) return;
        ended = std::move(known->second);
        _watches.erase(known);
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "Disabled object monitor for '%1', watched: %2, watchedCnt: %3",
                 FormatUuidLogArg(&object), false, ended.count - 1);
}

void PexaObjectStateMonitor::Follow(const PEXAUUID& object, const Watch& watch) {
    const QuilmQuery query = WithMarks(EntryOf(QUILM_TYPE_CONFIG_STATUS, object, watch.cluster), 0x28);
    KELM_ReturnStatus status = KELM_FAILURE;
    Welmo::System::RunGuarded(kName, [&] {
        const PexaQuilmUtil::QuilmUtil directory;
        status = watch.subscription->Subscribe(query, [this, object, number = watch.number](const EntryEvent& event) {
            QuilmConfigStatusUpdate(object, number, event.cluster, event.status);
        });
    });
    if (status == KELM_OK || status == KELM_EXISTS) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Enabled object monitor for '%1'", FormatUuidLogArg(&object));
        return;
    }
    _logger->Log(Welmo::LEVEL_ERROR, "Failed to watch object '%1': %2", FormatUuidLogArg(&object),
                 KelmStatusToString(status));
    RepeatLater();
}

void PexaObjectStateMonitor::QuilmConfigStatusUpdate(const PEXAUUID& object, uint64_t watch, const PEXAUUID& cluster,
                                                     KELM_ReturnStatus status) {
    const ScopedLock guard(_lock);
    const auto known = _watches.find(object);
    if (known != _watches.end() && known->second.number == watch &&
        (status == KELM_IS_ENABLED || status == KELM_IS_DISABLED)) {
        known->second.isFollowed = status == KELM_IS_ENABLED;
        known->second.cluster = cluster;
        known->second.status.reset();
        if (status == KELM_IS_DISABLED) RepeatLater();  // by the directory
    }
    ReadLater(object, cluster);
}

void PexaObjectStateMonitor::RepeatLater() {
    _repeat.Request([this] { Repeat(); });
}

void PexaObjectStateMonitor::Repeat() {
    std::vector<std::pair<PEXAUUID, Watch>> missing;
    {
        const ScopedLock guard(_lock);
        for (const auto& [object, watch] : _watches) {
            if (!watch.isFollowed) {
                missing.emplace_back(object, watch);
            } else if (watch.isUnread) {
                ReadLater(object, watch.cluster);
            }
        }
    }
    std::map<PEXAUUID, bool> clusters;  // thousands may wait for the same one
    for (const auto& [object, watch] : missing) {
        const auto [cluster, isNew] = clusters.try_emplace(watch.cluster);
        if (isNew) cluster->second = CheckClusterReady(watch.cluster) == KELM_OK;
        if (cluster->second) {
            Follow(object, watch);
        } else {
            RepeatLater();
        }
    }
}

// ---- What state it is in

void PexaObjectStateMonitor::ReadLater(const PEXAUUID& object, const PEXAUUID& cluster) {
    if (_changed.empty()) _reading->Post([this] { ReadChangedObjects(); });
    _changed[object] = cluster;
}

void PexaObjectStateMonitor::ReadChangedObjects() {
    std::map<PEXAUUID, PEXAUUID> changed;
    ConfigStatusCallback callback;
    {
        const ScopedLock guard(_lock);
        changed.swap(_changed);
        callback = _configStatusCallback;
    }
    for (const auto& [object, cluster] : changed) Read(object, cluster, callback);
}

void PexaObjectStateMonitor::Read(const PEXAUUID& object, PEXAUUID cluster, const ConfigStatusCallback& callback) {
    const auto report = [&](bool isFollowed) {
        _logger->Log(Welmo::LEVEL_TRIVIA, "ExecuteObjConfigStatusCallback object %1, cluster %2, ontrack %3",
                     FormatUuidLogArg(&object), FormatUuidLogArg(&cluster), isFollowed);
        if (callback) Welmo::System::RunGuarded(kName, [&] { callback(object, cluster, isFollowed); });
    };
    uint64_t number = 0;
    {
        const ScopedLock guard(_lock);
        const auto watch = _watches.find(object);
        if (watch != _watches.end() && watch->second.isFollowed) {
            number = watch->second.number;
            cluster = watch->second.cluster;  // the event may have been an earlier watch's, in another one
        }
    }
    if (number == 0) return report(false);
    PexaObjectStatus status;
    const KELM_ReturnStatus result = ReadObjectState(cluster, object, status);
    {
        const ScopedLock guard(_lock);
        const auto known = _watches.find(object);
        if (known != _watches.end() && known->second.number == number) {
            Watch& watch = known->second;
            watch.isUnread = result != KELM_OK;
            if (watch.isUnread) {
                RepeatLater();
            } else if (watch.status != status) {
                watch.status = status;
                RecordObjectChange(object, status);
            }
        }
    }
    if (result != KELM_ALREADY_IN_PROGRESS) report(true);
}

// ---- What the host agent hears of it

void PexaObjectStateMonitor::RecordObjectChange(const PEXAUUID& object, const PexaObjectStatus& status) {
    _unpublished[object] = status;
    PublishLater();
}

void PexaObjectStateMonitor::PublishLater() {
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
        return PublishLater();
    }
    const ScopedLock guard(_lock);
    _isInitDue = false;
    // What the agent has heard of objects before this may count for nothing now.
    for (const auto& [object, watch] : _watches) {
        if (watch.status) _unpublished[object] = *watch.status;
    }
}

void PexaObjectStateMonitor::PublishObjectChanges() {
    constexpr size_t kMaxBatch = 300;
    PublishInit();
    Statuses refused;
    for (bool isLast = false; !isLast;) {
        Statuses portion;
        {
            const ScopedLock guard(_lock);
            isLast = _unpublished.size() <= kMaxBatch;
            while (!_unpublished.empty() && portion.size() < kMaxBatch) {
                portion.insert(portion.end(), _unpublished.extract(_unpublished.begin()));
            }
        }
        if (portion.empty()) break;
        const bool isTaken = Publish(portion);
        // What an earlier portion had of these objects is old by now.
        for (const auto& [object, status] : portion) refused.erase(object);
        if (!isTaken) refused.merge(portion);
    }
    if (refused.empty()) return;
    const ScopedLock guard(_lock);
    _unpublished.merge(refused);  // newer ones stay
    PublishLater();
}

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
    StatusCallback former = callback;  // goes after the lock
    const ScopedLock guard(_lock);
    _statusCallback.swap(former);
}

void PexaObjectStateMonitor::SetObjConfigStatusCallback(const ConfigStatusCallback& callback) {
    ConfigStatusCallback former = callback;
    const ScopedLock guard(_lock);
    _configStatusCallback.swap(former);
    if (!callback) return;
    for (const auto& [object, watch] : _watches) {
        if (watch.isFollowed) ReadLater(object, watch.cluster);
    }
}
