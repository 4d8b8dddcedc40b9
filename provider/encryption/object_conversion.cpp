/*
 * Coordinates, on one host, the conversion of a cluster's objects to another key for a client's
 * task. A request reads the key under the provider lock, then starts or joins a conversion under
 * `_lock`, and runs the first of a series of passes that repeat while `_current` is set. Requests,
 * passes, directory events and cancellations all work on `_current` under `_lock`. Whoever ends
 * the conversion gets an Ending from EndLocked and must hand it to CompleteTask after releasing
 * the lock. Success requires a quiet period on all hosts and then a check of the objects, which
 * runs without the lock.
 */
#include "provider/encryption/object_conversion.h"

#include "platform/kernel_control/advanced_options.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/task_end.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/disk_faults.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/subscription_manager.h"
#include "provider/encryption/object_check.h"

namespace Hostsvc {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

// Counts the retries after the first attempt: tries numbered 10 down to 0 make at most 11 writes,
// 10 s apart.
constexpr int kLastStateTries = 10;

Ref<Ardel::MethodFault> MakeConversionFault(const std::string& key) {
    return Pexasvc::MakePexaMessageFault("orvanta.pexa.objConversionForEnc." + key);
}

// Whole seconds of the monotonic clock, rounded down: 1,999,999 µs gives 1. Every time passed to
// DecideConversionStep or ReadHostProgress comes from here, so the values can be subtracted from
// each other.
std::int64_t GetSeconds() { return Welmo::Clock::MonotonicMicros() / 1'000'000; }

// Read again for each decision, so a changed option also affects a conversion that is already
// running. A failed read must not interrupt the pass, so it yields 0 instead of throwing.
std::int64_t ReadNoUpdateTimeout(const Welmo::Service::Logger& logger) {
    try {
        return KelmCtl::Adv::AdvancedOptionApi::AdvOptGetIntegerValue("PEXA", "Pexa2ConvertEncObjNoUpdateTimeout");
    } catch (const std::exception& e) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to read Pexa2ConvertEncObjNoUpdateTimeout: %1", e);
        return 0;
    }
}

/// Logs whether the quiescence period has begun or was interrupted. `quietSince` is the value before `step`.
void LogQuiescePeriod(const std::optional<std::int64_t>& quietSince, const ConversionStep& step,
                      const Welmo::Service::Logger& logger) {
    // Equal values, including two unset ones, mean that nothing has changed. Without this check,
    // each pass would log the same message again.
    if (step.quietSince == quietSince) return;
    if (step.quietSince) {
        logger.Log(Welmo::LEVEL_INFO, "Schedule workitem to wait for conversion quiesce after %1", kQuiescePeriod);
        return;
    }
    // If 8 GiB are done and none is left, missing bytes can't be what ended the quiet period, so a
    // host must be unfinished or not started. If 2 GiB are left, the other message is used.
    const bool areBytesConverted = step.bytesDone != 0 && step.bytesLeft == 0;
    logger.Log(Welmo::LEVEL_INFO,
               areBytesConverted ? "Some hosts not finished or started yet, cancel conversion quiesce scheduler"
                                 : "%1 Cancel conversion quiesce scheduler",
               "ScheduleProgressUpdate");
}

std::string GetTaskId(Kor::Task* task) { return Ref<Ardel::MoRef>(task->_GetRef())->GetId(); }

}  // namespace

// The state goes to the directory and the fault to the client's task. The faults are string
// literals, so an Ending can carry the pointer after the conversion is gone.
const ObjectConversions::Outcome ObjectConversions::kSucceeded{ConversionState::Succeeded, nullptr};
const ObjectConversions::Outcome ObjectConversions::kFailed{ConversionState::Failed, "failureOnHosts"};
const ObjectConversions::Outcome ObjectConversions::kAborted{ConversionState::Aborted, "abort"};
const ObjectConversions::Outcome ObjectConversions::kReplaced{std::nullopt, "arbitratorHostChanged"};

// Shared by the requesting thread and the cancel callback, which may run after the request has
// returned. Hence it is reference-counted.
struct ObjectConversions::Request : Welmo::ObjectImpl {
    explicit Request(Kor::Task* givenTask) : task(givenTask) {}

    const Ref<Kor::Task> task;
    // Guarded by the `_lock` of ObjectConversions. Cancel sets it, and the request reads it before
    // it starts or joins a conversion.
    bool isCanceled = false;
};

// ---- Requests from clients

void ObjectConversions::ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task) {
    // Handle cancellation first: the client may cancel the task while this thread is still waiting for the locks.
    const Ref<Request> request(new Request(task));
    Pexa::PyPexaMOProviderUtil::FollowTaskCancel(task, [self = Ref<ObjectConversions>(this), request](
                                                           Kor::Task*, const std::string&) { self->Cancel(*request); });

    std::string clusterUuid;
    DataKeyId key;
    {
        const ProviderGuard guard(_providerLock);  // the key's id and generation must belong together
        key = {_kernel->GetInfoEncrypt().GetDekId(), _kernel->GetInfoEncrypt().GetDekGenerationId()};
        clusterUuid = GetOwnClusterUuid(_kernel->GetInfoCluster());
    }
    if (clusterUuid.empty()) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("The host is in no cluster");
    Ending ended;
    // Declared outside the locked block, so it runs after the lock is released, on every return
    // and also on an exception. For example, if UpdateLocked has ended the old conversion and
    // BeginLocked then throws, the old task is still completed.
    const Welmo::OnExit completeTask([&] { CompleteTask(ended); });
    {
        const ScopedLock guard(_lock);
        if (_isStopped) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("KELM_SHUTTING_DOWN");
        // Cancel came first and found no conversion with this task, so it has completed nothing.
        // That is left to this thread.
        if (request->isCanceled) {
            ended = {request->task, kAborted.fault};
            return;
        }
        // The running conversion may be outdated, for instance because another host took it over.
        // The update then ends it, and a new one can begin below instead of being rejected or
        // joined to a dead one.
        if (_current) ended = UpdateLocked();
        if (_current) {
            if (_current->key != key) ThrowOngoing(_current->key, key);
            _logger->Log(Welmo::LEVEL_INFO,
                         "Object conversion task is already ongoing on this arbitrator host. Renew the task.");
            // `ended` is still empty here, because EndLocked would have cleared `_current`, so no
            // other task is lost. The conversion keeps its start time, limits and host progress,
            // and its passes are already scheduled. Only the task is exchanged.
            ended = {_current->task, "taskOutOfDate"};
            _current->task = request->task;
            return;
        }
        BeginLocked(clusterUuid, key, timeoutSeconds, task);
    }
    ScheduleProgressUpdate();
}

// Everything that may throw comes before `_current` is set, so a failed start leaves no current
// conversion. A timeout of -1 is cast to 4,294,967,295 s, about 136 years.
void ObjectConversions::BeginLocked(const std::string& clusterUuid, const DataKeyId& key, int timeoutSeconds,
                                    Kor::Task* task) {
    // A negative timeout becomes a huge one, which never expires.
    const Conversion conversion(
        new ObjectConversionTask(clusterUuid, key, static_cast<std::uint32_t>(timeoutSeconds), _logger));
    const ConversionEntries& entries = conversion->entries;
    // Comes before any change, so that a rejected request leaves the directory and the pending
    // retries as they were.
    CheckNoOther(entries, key);
    _logger->Log(Welmo::LEVEL_VERBOSE,
                 "New ObjectConversionForEncryption task: cluster uuid: %1, dekGeneration id: %2, dek id: %3, timeout: "
                 "%4",
                 clusterUuid, key.dekGenerationId, key.dekId, timeoutSeconds);
    // A retry left over from the previous conversion could otherwise run after this one has ended,
    // and write the older final state over the newer one. Both entries name this host, so the
    // retry's own check wouldn't notice.
    _publishAgain.Cancel();
    // Delete the old progress of all hosts first. Otherwise a host that finished the previous conversion would seem to
    // have finished this one.
    entries.CleanupAllHostEncrStateEntries();
    entries.PublishQuilmClusterEncrStateEntry(key, ConversionState::InProgress);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Convert objects arbitrator host: %1", FormatUuidLogArg(&entries.GetSelf()));
    // Taken after the directory work, so the time spent on the cleanup doesn't count toward the
    // timeout.
    conversion->times.start = GetSeconds();
    conversion->task = task;
    _current = conversion;
}

// Runs only while this host has no current conversion. An entry in progress that names this host
// was therefore left by an earlier run of the daemon, and doesn't block a new conversion.
void ObjectConversions::CheckNoOther(const ConversionEntries& entries, const DataKeyId& key) const {
    std::optional<ClusterConversion> other;
    try {
        other = entries.QueryQuilmClusterEncrStateEntry();
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        // The kernel may report a missing entry with any status.
        _logger->Log(Welmo::LEVEL_WARNING, "Assuming that the cluster has no object conversion yet: %1", e);
    }
    // The entry remains after a conversion has ended, so its presence alone doesn't mean that one
    // is running.
    if (!other || other->state != ConversionState::InProgress) return;
    const FormatUuidLogArg arbitrator(&other->arbitratorHost);
    if (other->key == key) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Object conversion task is ongoing on another arbitrator host %1. Take over the task.",
                     arbitrator);
        // The takeover itself happens when BeginLocked publishes an entry that names this host.
        // The former arbitrator finds it in ReadDirectoryLocked and ends its own conversion as
        // kReplaced.
        return;
    }
    // If the arbitrator's daemon was killed or its host is gone, the directory still shows the conversion as in
    // progress.
    if (other->arbitratorHost != entries.GetSelf() && entries.IsAlive(other->arbitratorHost)) {
        ThrowOngoing(other->key, key);
    }
    _logger->Log(Welmo::LEVEL_WARNING, "Host %1 has abandoned its object conversion. Starting a new one.", arbitrator);
}

void ObjectConversions::ThrowOngoing(const DataKeyId& ongoing, const DataKeyId& key) const {
    _logger->Log(Welmo::LEVEL_ERROR,
                 "Object conversion task is already ongoing and failed to replace: dekId in onging task: %1, dek "
                 "generation number in ongoing task: %2; current dek id: %3, current dek generation number: %4",
                 ongoing.dekId, ongoing.dekGenerationId, key.dekId, key.dekGenerationId);
    MakeConversionFault("ongoing")->Raise();
}

// Covers three moments. Before the conversion starts, the flag makes the request abort itself.
// While it runs with this task, it is ended here. If it has ended or was renewed with a newer
// task, the tasks differ and nothing happens.
void ObjectConversions::Cancel(Request& request) {
    Ending ended;
    {
        const ScopedLock guard(_lock);
        request.isCanceled = true;
        if (_current && _current->task == request.task) ended = EndLocked(kAborted);
    }
    CompleteTask(ended);
}

bool ObjectConversions::HasCurrentTask() const {
    const ScopedLock guard(_lock);
    return static_cast<bool>(_current);
}

void ObjectConversions::AbortCurrentTask() {
    const ScopedLock guard(_lock);
    if (!_current) return;
    const Ending ended = EndLocked(kAborted);
    // Completing a task calls the host agent, which must not happen under `_lock` or under a
    // provider lock that the caller may hold. A work item does it later without either.
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
        [self = Ref<ObjectConversions>(this), ended] { self->CompleteTask(ended); });
}

void ObjectConversions::Stop() {
    Ending ended;
    {
        const ScopedLock guard(_lock);
        // Set in the same locked section that ends the conversion, so no request can start another
        // one in between.
        _isStopped = true;
        if (_current) ended = EndLocked(kAborted);
    }
    // The callbacks of this work take `_lock`, so it is stopped without holding it. This also
    // covers a retry that EndLocked has just requested.
    for (DelayedWork* work : {&_nextPass, &_updateSoon, &_publishAgain}) work->Stop();
    CompleteTask(ended);
}

// ---- Progress of the current conversion

void ObjectConversions::ScheduleProgressUpdate() {
    // Declared first, so it runs last, after CheckObjects, which may have ended the conversion. It
    // also runs after an exception, so one failed pass doesn't stop the series.
    const Welmo::OnExit next([this] {
        const ScopedLock guard(_lock);
        if (_current) _nextPass.Request([self = Ref<ObjectConversions>(this)] { self->ScheduleProgressUpdate(); });
    });
    Conversion conversion;
    Ref<Kor::Task> task;
    ConversionStep step;
    Ending ended;
    {
        const ScopedLock guard(_lock);
        if (!_current) return;
        _current->entries.Subscribe([self = Ref<ObjectConversions>(this)](bool areEventsLost) {
            // The flag is set before the update is requested, so that update is sure to see it.
            if (areEventsLost) self->_areEventsLost = true;
            self->_updateSoon.Request([self] { self->UpdateFromDirectory(); });
        });
        ended = UpdateLocked();
        if (_current) {
            // Copied under the lock, because another thread may clear `_current` or exchange its
            // task as soon as the lock is released.
            conversion = _current;
            task = _current->task;
            step = DecideStepLocked();
            if (step.action == ConversionStep::Action::End) ended = EndLocked(kAborted);
        }
    }
    if (ended.task) return CompleteTask(ended);
    ShowProgress(task.Get(), step.percent);
    _logger->Log(Welmo::LEVEL_INFO,
                 "%1 updated conversion task %2 progress %3, nBytesProcessedSum %4, nBytesToProcessSum %5",
                 "ScheduleProgressUpdate", GetTaskId(task.Get()), step.percent, step.bytesDone, step.bytesLeft);
    if (step.action == ConversionStep::Action::CheckObjects) CheckObjects(conversion, !step.hasFailures);
}

// Not a mere query: the new `quietSince` is stored for the next decision, so each call advances
// the quiet period's state.
ConversionStep ObjectConversions::DecideStepLocked() const {
    ConversionLimits limits = _current->limits;
    limits.noUpdate = ReadNoUpdateTimeout(*_logger);
    const ConversionStep step = DecideConversionStep(_current->hosts, _current->times, limits, GetSeconds());
    const std::optional<std::int64_t> quietSince = std::exchange(_current->times.quietSince, step.quietSince);
    if (step.action != ConversionStep::Action::End) {
        LogQuiescePeriod(quietSince, step, *_logger);
        return step;
    }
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
    // The check of the objects is slow, and it is skipped if a host has already reported a
    // failure, since the result is then kFailed anyway.
    const bool haveSucceeded =
        haveHostsSucceeded && AreObjectsEncCompliant(conversion->entries.GetClusterUuid(), conversion->key, *_logger);
    Ending ended;
    {
        const ScopedLock guard(_lock);
        // The check above takes some time. In the meantime, the conversion may have ended, or a host may have found
        // more objects to convert, or failed to convert some.
        if (_current != conversion) return;
        try {
            if (!conversion->entries.ReadHostProgress(conversion->hosts, GetSeconds())) return;
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to read the hosts' progress after checking their objects: %1", e);
            // Success needs fresh counts, since a failure may have been reported during the check.
            // A failure is final without them, so the method goes on with the counts it has.
            if (haveSucceeded) return;  // the next pass checks the objects again
        }
        const ConversionStep step = DecideStepLocked();
        if (step.action != ConversionStep::Action::CheckObjects) return;
        // Both sources must agree. If the check passed but a host has meanwhile reported one
        // failed object, the conversion fails.
        const bool isSuccess = haveSucceeded && !step.hasFailures;
        _logger->Log(Welmo::LEVEL_INFO, isSuccess ? "%1 convert succeed" : "%1 convert fail", "QuiesceTimerExpire");
        ended = EndLocked(isSuccess ? kSucceeded : kFailed);
    }
    CompleteTask(ended);
}

// Runs shortly after a directory event. It can end the conversion as aborted or replaced, but
// success, failure and timeouts are decided by the passes.
void ObjectConversions::UpdateFromDirectory() {
    Ending ended;
    {
        const ScopedLock guard(_lock);
        if (_current) ended = UpdateLocked();
    }
    CompleteTask(ended);
}

// A read error doesn't end the conversion. The counts read last stay in place, and the next pass
// or event tries again. An empty Ending tells the caller that there is no task to complete.
ObjectConversions::Ending ObjectConversions::UpdateLocked() {
    try {
        if (const auto outcome = ReadDirectoryLocked()) return EndLocked(*outcome);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to update the object conversion from the directory: %1", e);
    }
    return {};
}

std::optional<ObjectConversions::Outcome> ObjectConversions::ReadDirectoryLocked() {
    ConversionEntries& entries = _current->entries;
    // The exchange comes first in the condition, so the flag is cleared even if no quiet period
    // has begun. In that case there is nothing to reset, and the reads below catch up on what was
    // missed.
    if (_areEventsLost.exchange(false) && _current->times.quietSince) {
        // A host may have had more objects to convert in the meantime.
        _current->times.quietSince.reset();
        _logger->Log(Welmo::LEVEL_INFO, "%1 Cancel conversion quiesce scheduler", "Restore");
    }
    if (GetOwnClusterUuid(_kernel->GetInfoCluster()) != entries.GetClusterUuid()) return kAborted;
    const std::optional<ClusterConversion> found = entries.QueryQuilmClusterEncrStateEntry();
    if (!found) {
        // Another client has deleted the entry, so write it again.
        entries.PublishQuilmClusterEncrStateEntry(_current->key, ConversionState::InProgress);
    } else if (found->arbitratorHost != entries.GetSelf()) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Detect convertObjsForEnc is taken over by another arbitrator host %1, abort this one.",
                     FormatUuidLogArg(&found->arbitratorHost));
        return kReplaced;
    }
    if (!entries.ReadHostProgress(_current->hosts, GetSeconds())) return kAborted;
    return std::nullopt;
}

// ---- End of a conversion

ObjectConversions::Ending ObjectConversions::EndLocked(const Outcome& outcome) {
    Conversion conversion;
    // Clears `_current`, which must be set, before anything else. The local reference keeps the
    // conversion alive for the steps below.
    conversion.Swap(_current);
    _nextPass.Cancel();
    // The callback given to Subscribe doesn't take `_lock`, so holding it here can't block that
    // callback.
    conversion->entries.Unsubscribe();
    if (outcome.state == ConversionState::Aborted) {
        _logger->Log(Welmo::LEVEL_INFO, "Abort object conversion for encryption");
    }
    // Written before the caller completes the task, so a client that sees the result also finds
    // the final state in the directory, unless the write failed.
    if (outcome.state) PublishLastStateLocked(conversion, *outcome.state, kLastStateTries);
    return {conversion->task, outcome.fault};
}

void ObjectConversions::PublishLastStateLocked(const Conversion& conversion, ConversionState state, int triesLeft) {
    const ConversionEntries& entries = conversion->entries;
    try {
        // Leave the entry alone if it was deleted or belongs to another host now.
        const std::optional<ClusterConversion> found = entries.QueryQuilmClusterEncrStateEntry();
        if (found && found->arbitratorHost == entries.GetSelf()) {
            entries.PublishQuilmClusterEncrStateEntry(conversion->key, state);
        }
        return;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to publish the final state of the object conversion: %1", e);
    }
    if (triesLeft == 0) return;
    _publishAgain.Request([self = Ref<ObjectConversions>(this), conversion, state, triesLeft] {
        const ScopedLock guard(self->_lock);
        // If a newer conversion is running, its entry must stay in progress, so the old state is
        // dropped.
        if (!self->_current) self->PublishLastStateLocked(conversion, state, triesLeft - 1);
    });
}

// Must be called without `_lock`. An empty Ending is ignored, so callers needn't check whether
// they have ended anything.
void ObjectConversions::CompleteTask(const Ending& ending) const {
    if (!ending.task) return;
    if (ending.fault == nullptr) ShowProgress(ending.task.Get(), 100);
    const Ref<Ardel::MethodFault> fault =
        ending.fault != nullptr ? MakeConversionFault(ending.fault) : Ref<Ardel::MethodFault>();
    Pexa::PyPexaMOProviderUtil::EndTask(*_logger, ending.task.Get(), nullptr, fault.Get());
}

// Progress is only informative. An error here must not keep a pass from going on, or CompleteTask
// from ending the task.
void ObjectConversions::ShowProgress(Kor::Task* task, int percent) const {
    try {
        task->SetProgress(percent);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
}

}  // namespace Hostsvc
