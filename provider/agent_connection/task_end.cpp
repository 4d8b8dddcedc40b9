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
constexpr std::int64_t kLongest = 24 * 3600 * kSecond;

/// What the host agent has yet to take. The idle daemon stays alive for it.
class TaskEnd : public Welmo::ObjectImpl {
public:
    TaskEnd(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault)
        : _logger(&logger), _task(task), _result(result), _fault(fault) {
        IncRunningTaskCount();
    }

    /// False: it was refused, and may be taken later.
    bool Tell() {
        try {
            _fault ? _task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, _fault.Get())
                   : _task->SetState(PexaTaskSvcLib::TASK_SUCCESS, _result.Get(), nullptr);
        } catch (const Ardel::Fault::ManagedObjectNotFound::Exception& e) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
        } catch (const std::exception& e) {
            if (!_isRefused) _logger->Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
            _isRefused = true;
            return false;
        }
        return true;
    }

    void TellLater() {
        Welmo::System::RunGuarded("EndTask", [&] {  // no more once the pool has ended
            Ref<Welmo::System::ScheduledItem> item;
            PyPexaCommonUtil::ScheduleTimerWrapper([self = Ref<TaskEnd>(this)] { self->TellAgain(); }, 10s, item);
        });
    }

protected:
    ~TaskEnd() override { DecRunningTaskCount(); }

private:
    void TellAgain() {
        if (Tell()) return;
        if (Welmo::Clock::MonotonicMicros() - _begin < kLongest) return TellLater();
        _logger->Log(Welmo::LEVEL_ERROR, "The host agent has refused the end of task %1 for a day",
                     _task->_GetRef()->GetId());
    }

    const Ref<const Welmo::Service::Logger> _logger;
    const Ref<Kor::Task> _task;
    const Ref<Ardel::Any> _result;
    const Ref<Ardel::MethodFault> _fault;
    const std::int64_t _begin = Welmo::Clock::MonotonicMicros();
    bool _isRefused = false;
};

}  // namespace

void EndTask(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault) {
    const Ref<TaskEnd> end(new TaskEnd(logger, task, result, fault));
    for (int retries = 0; !end->Tell(); retries++) {
        if (retries == kRetries) return end->TellLater();
        if (!Welmo::Clock::Sleep(kRetryMicros)) return;  // the process ends
    }
}

}  // namespace Pexa::PyPexaMOProviderUtil
