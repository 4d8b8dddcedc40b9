#include "provider/agent_connection/task_end.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/thread.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/util/deferred_work.h"

namespace Pexa::PyPexaMOProviderUtil {

using Welmo::Ref;

namespace {

constexpr std::int64_t kSecond = 1'000'000;
constexpr int kRetries = 10;
constexpr std::int64_t kRetryMicros = kSecond;
constexpr std::int64_t kMaxRetryTime = 24 * 3600 * kSecond;

/// The end of a task that the host agent hasn't accepted yet. While this object exists, the daemon doesn't exit, even
/// if it is idle.
class TaskEnd : public Welmo::ObjectImpl {
public:
    TaskEnd(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault)
        : _logger(&logger), _task(task), _result(result), _fault(fault) {
        IncRunningTaskCount();
    }

    /// Reports the end of the task to the host agent. Returns false if this should be tried again later, because the
    /// agent has refused and the task hasn't ended yet.
    bool Report() {
        try {
            _fault ? _task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, _fault.Get())
                   : _task->SetState(PexaTaskSvcLib::TASK_SUCCESS, _result.Get(), nullptr);
        } catch (const Ardel::Fault::ManagedObjectNotFound::Exception& e) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
        } catch (const std::exception& e) {
            if (!_hasFailed) _logger->Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
            _hasFailed = true;
            return HasEnded();
        }
        return true;
    }

    void ReportLater() {
        Welmo::System::RunGuarded("EndTask", [&] {  // this fails if the thread pool has shut down
            Ref<Welmo::System::ScheduledItem> item;
            PyPexaCommonUtil::ScheduleTimerWrapper([self = Ref<TaskEnd>(this)] { self->RetryReport(); }, 10s, item);
        });
    }

protected:
    ~TaskEnd() override { DecRunningTaskCount(); }

private:
    /// Returns true if the task has already ended: another client may have ended it, or the response to an earlier
    /// report was lost. Returns false if this is unknown.
    bool HasEnded() const {
        Ref<Kor::TaskInfo> info;
        try {
            _task->GetInfo(info);
        } catch (const std::exception&) {
            return false;
        }
        return info && info->state >= PexaTaskSvcLib::TASK_SUCCESS;
    }
    void RetryReport() {
        if (Report()) return;
        if (Welmo::Clock::MonotonicMicros() - _startTime < kMaxRetryTime) return ReportLater();
        _logger->Log(Welmo::LEVEL_ERROR, "Gave up ending task %1, because the host agent has refused this for a day",
                     _task->_GetRef()->GetId());
    }

    const Ref<const Welmo::Service::Logger> _logger;
    const Ref<Kor::Task> _task;
    const Ref<Ardel::Any> _result;
    const Ref<Ardel::MethodFault> _fault;
    const std::int64_t _startTime = Welmo::Clock::MonotonicMicros();
    bool _hasFailed = false;
};

}  // namespace

void EndTask(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault) {
    const Ref<TaskEnd> end(new TaskEnd(logger, task, result, fault));
    for (int retries = 0; !end->Report(); retries++) {
        if (retries == kRetries) return end->ReportLater();
        if (!Welmo::Clock::Sleep(kRetryMicros)) return;  // the process is shutting down
    }
}

}  // namespace Pexa::PyPexaMOProviderUtil
