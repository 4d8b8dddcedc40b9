#include "provider/encryption/object_conversion.h"

#include "platform/kernel_control/advanced_options.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/task_end.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/disk_faults.h"
#include "provider/directory/subscription_manager.h"
#include "provider/encryption/object_check.h"

namespace Hostsvc {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr int kLastStateTries = 10;

Ref<Ardel::MethodFault> MakeConversionFault(const std::string& key) {
    return Pexasvc::MakePexaMessageFault("orvanta.pexa.objConversionForEnc." + key);
}

std::int64_t GetSeconds() { return Welmo::Clock::MonotonicMicros() / 1'000'000; }

std::int64_t ReadNoUpdateTimeout(const Welmo::Service::Logger& logger) {
    try {
        return KelmCtl::Adv::AdvancedOptionApi::AdvOptGetIntegerValue("PEXA", "Pexa2ConvertEncObjNoUpdateTimeout");
    } catch (const std::exception& e) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to read Pexa2ConvertEncObjNoUpdateTimeout: %1", e);
        return 0;
    }
}

std::string GetTaskId(Kor::Task* task) { return Ref<Ardel::MoRef>(task->_GetRef())->GetId(); }

}  // namespace

const ObjectConversions::Outcome ObjectConversions::kSucceeded{ConversionState::Succeeded, nullptr};
const ObjectConversions::Outcome ObjectConversions::kFailed{ConversionState::Failed, "failureOnHosts"};
const ObjectConversions::Outcome ObjectConversions::kAborted{ConversionState::Aborted, "abort"};
const ObjectConversions::Outcome ObjectConversions::kReplaced{std::nullopt, "arbitratorHostChanged"};

struct ObjectConversions::Request : Welmo::ObjectImpl {
    explicit Request(Kor::Task* givenTask) : task(givenTask) {}

    const Ref<Kor::Task> task;
    bool isCanceled = false;
};

// ---- Requests

void ObjectConversions::ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task) {
    // A cancel may come before the turn does.
    const Ref<Request> request(new Request(task));
    Pexa::PyPexaMOProviderUtil::FollowTaskCancel(task, [self = Ref<ObjectConversions>(this), request](
                                                           Kor::Task*, const std::string&) { self->Cancel(*request); });

    std::string clusterUuid;
    DataKeyId key;
    {
        const ProviderGuard guard(_providerLock);  // an update changes id and generation
        key = {_kernel->GetInfoEncrypt().GetDekId(), _kernel->GetInfoEncrypt().GetDekGenerationId()};
        clusterUuid = _kernel->GetInfoCluster().GetFirstClusterUuid();
    }
    if (clusterUuid.empty()) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("The host is in no cluster");
    Ending ended;
    const Welmo::OnExit tell([&] { Tell(ended); });
    {
        const ScopedLock turn(_turn);
        if (_isStopped) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("KELM_SHUTTING_DOWN");
        if (request->isCanceled) {
            ended = {request->task, kAborted.fault};
            return;
        }
        if (_current) ended = FollowLocked();
        if (_current) {
            if (_current->key != key) ThrowOngoing(_current->key, key);
            _logger->Log(Welmo::LEVEL_INFO,
                         "Object conversion task is already ongoing on this arbitrator host. Renew the task.");
            ended = {_current->task, "taskOutOfDate"};
            _current->task = request->task;
            return;
        }
        BeginLocked(clusterUuid, key, timeoutSeconds, task);
    }
    ScheduleProgressUpdate();
}

void ObjectConversions::BeginLocked(const std::string& clusterUuid, const DataKeyId& key, int timeoutSeconds,
                                    Kor::Task* task) {
    // A negative time-out is as good as none.
    const Conversion conversion(
        new ObjectConversionTask(clusterUuid, key, static_cast<std::uint32_t>(timeoutSeconds), _logger));
    const ConversionEntries& entries = conversion->entries;
    CheckNoOther(entries, key);
    _logger->Log(Welmo::LEVEL_VERBOSE,
                 "New ObjectConversionForEncryption task: cluster uuid: %1, dekGeneration id: %2, dek id: %3, timeout: "
                 "%4",
                 clusterUuid, key.dekGenerationId, key.dekId, timeoutSeconds);
    _publishAgain.Cancel();
    // First of all: a host that was finished last time isn't now.
    entries.CleanupAllHostEncrStateEntries();
    entries.PublishQuilmClusterEncrStateEntry(key, ConversionState::InProgress);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Convert objects arbitrator host: %1", FormatUuidLogArg(&entries.GetSelf()));
    conversion->times.start = GetSeconds();
    conversion->task = task;
    _current = conversion;
}

void ObjectConversions::CheckNoOther(const ConversionEntries& entries, const DataKeyId& key) const {
    const std::optional<ClusterConversion> other = entries.QueryQuilmClusterEncrStateEntry();
    if (!other || other->state != ConversionState::InProgress) return;
    const FormatUuidLogArg arbitrator(&other->arbitratorHost);
    if (other->key == key) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Object conversion task is ongoing on another arbitrator host %1. Take over the task.",
                     arbitrator);
        return;
    }
    // A daemon that was killed leaves its conversion in progress, and so does a host that is gone.
    if (other->arbitratorHost != entries.GetSelf() && entries.IsAlive(other->arbitratorHost)) {
        ThrowOngoing(other->key, key);
    }
    _logger->Log(Welmo::LEVEL_WARNING, "Host %1 doesn't conduct its object conversion any more. Replace it.",
                 arbitrator);
}

void ObjectConversions::ThrowOngoing(const DataKeyId& ongoing, const DataKeyId& key) const {
    _logger->Log(Welmo::LEVEL_ERROR,
                 "Object conversion task is already ongoing and failed to replace: dekId in onging task: %1, dek "
                 "generation number in ongoing task: %2; current dek id: %3, current dek generation number: %4",
                 ongoing.dekId, ongoing.dekGenerationId, key.dekId, key.dekGenerationId);
    MakeConversionFault("ongoing")->Raise();
}

void ObjectConversions::Cancel(Request& request) {
    Ending ended;
    {
        const ScopedLock turn(_turn);
        request.isCanceled = true;
        if (_current && _current->task == request.task) ended = EndLocked(kAborted);
    }
    Tell(ended);
}

bool ObjectConversions::HasCurrentTask() const {
    const ScopedLock turn(_turn);
    return static_cast<bool>(_current);
}

void ObjectConversions::AbortCurrentTask() {
    const ScopedLock turn(_turn);
    if (!_current) return;
    const Ending ended = EndLocked(kAborted);
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
        [self = Ref<ObjectConversions>(this), ended] { self->Tell(ended); });
}

void ObjectConversions::Stop() {
    Ending ended;
    {
        const ScopedLock turn(_turn);
        _isStopped = true;
        if (_current) ended = EndLocked(kAborted);
    }
    for (DelayedWork* work : {&_nextPass, &_followSoon, &_publishAgain}) work->Stop();
    Tell(ended);
}

// ---- The conversion under way

void ObjectConversions::ScheduleProgressUpdate() {
    const Welmo::OnExit next([this] {
        const ScopedLock turn(_turn);
        if (_current) _nextPass.Request([self = Ref<ObjectConversions>(this)] { self->ScheduleProgressUpdate(); });
    });
    Conversion conversion;
    Ref<Kor::Task> task;
    ConversionStep step;
    Ending ended;
    {
        const ScopedLock turn(_turn);
        if (!_current) return;
        _current->entries.Subscribe(
            [self = Ref<ObjectConversions>(this)] { self->_followSoon.Request([self] { self->Follow(); }); });
        ended = FollowLocked();
        if (_current) {
            conversion = _current;
            task = _current->task;
            step = DecideStepLocked();
            if (step.action == ConversionStep::Action::End) ended = EndLocked(kAborted);
        }
    }
    if (ended.task) return Tell(ended);
    ShowProgress(task.Get(), step.percent);
    _logger->Log(Welmo::LEVEL_INFO,
                 "%1 updated conversion task %2 progress %3, nBytesProcessedSum %4, nBytesToProcessSum %5",
                 "ScheduleProgressUpdate", GetTaskId(task.Get()), step.percent, step.bytesDone, step.bytesLeft);
    if (step.action == ConversionStep::Action::CheckObjects) CheckObjects(conversion, !step.hasFailures);
}

ConversionStep ObjectConversions::DecideStepLocked() const {
    ConversionLimits limits = _current->limits;
    limits.noUpdate = ReadNoUpdateTimeout(*_logger);
    const ConversionStep step = DecideConversionStep(_current->hosts, _current->times, limits, GetSeconds());
    _current->times.quietSince = step.quietSince;
    if (step.action != ConversionStep::Action::End) return step;
    if (step.silentHost) {
        _logger->Log(Welmo::LEVEL_ERROR,
                     "No progress update on object conversion task %1 for %2 seconds on host %3. Timeout, aborting...",
                     GetTaskId(_current->task.Get()), step.silence, FormatUuidLogArg(&*step.silentHost));
    } else {
        _logger->Log(Welmo::LEVEL_ERROR, "Object conversion task %1 reached timeout %2 seconds. Timeout, aborting...",
                     GetTaskId(_current->task.Get()), limits.total);
    }
    return step;
}

void ObjectConversions::CheckObjects(const Conversion& conversion, bool haveHostsSucceeded) {
    const bool haveSucceeded =
        haveHostsSucceeded && AreObjectsEncCompliant(conversion->entries.GetClusterUuid(), conversion->key, *_logger);
    Ending ended;
    {
        const ScopedLock turn(_turn);
        // Meanwhile it may have ended, or a host may have got more to do.
        if (_current != conversion || DecideStepLocked().action != ConversionStep::Action::CheckObjects) return;
        _logger->Log(Welmo::LEVEL_INFO, haveSucceeded ? "%1 convert succeed" : "%1 convert fail", "QuiesceTimerExpire");
        ended = EndLocked(haveSucceeded ? kSucceeded : kFailed);
    }
    Tell(ended);
}

void ObjectConversions::Follow() {
    Ending ended;
    {
        const ScopedLock turn(_turn);
        if (_current) ended = FollowLocked();
    }
    Tell(ended);
}

ObjectConversions::Ending ObjectConversions::FollowLocked() {
    try {
        if (const auto outcome = ReadDirectoryLocked()) return EndLocked(*outcome);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to follow the object conversion: %1", e);
    }
    return {};
}

std::optional<ObjectConversions::Outcome> ObjectConversions::ReadDirectoryLocked() {
    ConversionEntries& entries = _current->entries;
    if (_kernel->GetInfoCluster().GetFirstClusterUuid() != entries.GetClusterUuid()) return kAborted;
    const std::optional<ClusterConversion> found = entries.QueryQuilmClusterEncrStateEntry();
    if (!found) {
        entries.PublishQuilmClusterEncrStateEntry(_current->key, ConversionState::InProgress);  // somebody removed it
    } else if (found->arbitratorHost != entries.GetSelf()) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Detect convertObjsForEnc is taken over by another arbitrator host %1, abort this one.",
                     FormatUuidLogArg(&found->arbitratorHost));
        return kReplaced;
    }
    if (!entries.FollowHosts(_current->hosts, GetSeconds())) return kAborted;
    return std::nullopt;
}

// ---- Its end

ObjectConversions::Ending ObjectConversions::EndLocked(const Outcome& outcome) {
    Conversion conversion;
    conversion.Swap(_current);
    _nextPass.Cancel();
    conversion->entries.Unsubscribe();
    if (outcome.state == ConversionState::Aborted) {
        _logger->Log(Welmo::LEVEL_INFO, "Abort object conversion for encryption");
    }
    if (outcome.state) PublishLastStateLocked(conversion, *outcome.state, kLastStateTries);
    return {conversion->task, outcome.fault};
}

void ObjectConversions::PublishLastStateLocked(const Conversion& conversion, ConversionState state, int triesLeft) {
    const ConversionEntries& entries = conversion->entries;
    try {
        // What another host has written, or nobody, stays.
        const std::optional<ClusterConversion> found = entries.QueryQuilmClusterEncrStateEntry();
        if (found && found->arbitratorHost == entries.GetSelf()) {
            entries.PublishQuilmClusterEncrStateEntry(conversion->key, state);
        }
        return;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to publish the end of the object conversion: %1", e);
    }
    if (triesLeft == 0) return;
    _publishAgain.Request([self = Ref<ObjectConversions>(this), conversion, state, triesLeft] {
        const ScopedLock turn(self->_turn);
        if (!self->_current) self->PublishLastStateLocked(conversion, state, triesLeft - 1);
    });
}

void ObjectConversions::Tell(const Ending& ending) const {
    if (!ending.task) return;
    if (ending.fault == nullptr) ShowProgress(ending.task.Get(), 100);
    const Ref<Ardel::MethodFault> fault =
        ending.fault != nullptr ? MakeConversionFault(ending.fault) : Ref<Ardel::MethodFault>();
    Pexa::PyPexaMOProviderUtil::EndTask(*_logger, ending.task.Get(), nullptr, fault.Get());
}

void ObjectConversions::ShowProgress(Kor::Task* task, int percent) const {
    try {
        task->SetProgress(percent);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
}

}  // namespace Hostsvc
