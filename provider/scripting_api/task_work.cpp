#include "provider/scripting_api/task_work.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/scripting_api/module_state.h"
#include "provider/util/deferred_work.h"

namespace PyPexa {

using Ardel::MethodFault;
using Welmo::Ref;

namespace {

constexpr int kEndRetries = 10;
constexpr std::int64_t kEndRetryMicros = 1'000'000;

const Welmo::Service::Logger& Log() { return *GetModule().logger; }

/// Counts as under way while anybody holds it.
class PostedWork : public Welmo::ObjectImpl {
public:
    PostedWork() { GetModule().underWay.Add(); }

protected:
    ~PostedWork() override { GetModule().underWay.Leave(); }
};

std::function<void()> KeepDaemonAlive(const std::function<void()>& work) {
    return [work, posted = Ref<PostedWork>(new PostedWork)] { work(); };
}

/// What the operation threw, as a fault; null when it ended well.
Ref<MethodFault> Try(const char* name, const std::function<void()>& operation) {
    try {
        operation();
        return {};
    } catch (const MethodFault::Exception& e) {
        return e.GetFault();
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Error occurs when invoking %1 with unexpected fault: %2", name, e);
        return Ardel::MakeSystemError(e.what());
    }
}

/// A task whose end can't be set would run for ever, so this is tried again for a while.
void EndTask(Kor::Task* task, Ardel::Any* result, MethodFault* fault) {
    for (int retries = 0; retries <= kEndRetries; retries++) {
        if (retries > 0 && !Welmo::Clock::Sleep(kEndRetryMicros)) return;  // the process ends
        try {
            fault != nullptr ? task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, fault)
                             : task->SetState(PexaTaskSvcLib::TASK_SUCCESS, result, nullptr);
            return;
        } catch (const std::exception& e) {
            Log().Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
            if (dynamic_cast<const Ardel::Fault::ManagedObjectNotFound::Exception*>(&e) != nullptr) return;
        }
    }
}

}  // namespace

Ref<Kor::Task> GetTask(const std::string& id) {
    return PexaMgmt::QuaydConnection::GetInstance()->CreateStub<Kor::Task>(
        Ardel::MakeMoRef(Ardel::GetMoType<Kor::Task>(), id).Get());
}

void PostWork(const std::function<void()>& work, Welmo::System::WorkQueue* queue) {
    if (queue != nullptr) {
        queue->Post(Pexa::PyPexaCommonUtil::WithOpId(KeepDaemonAlive(work)));
    } else {
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(KeepDaemonAlive(work));
    }
}

void RunTask(const char* name, Kor::Task* task, const std::function<void(Ref<Ardel::Any>& result)>& operation) {
    Ref<Ardel::Any> result;
    Ref<MethodFault> fault = Ardel::MakeSystemError("The operation was interrupted");
    const Welmo::OnExit end([&] {
        Try("RefreshPexaDatastore", [] { GetModule().provider->RefreshPexaDatastore(); });
        EndTask(task, result.Get(), fault.Get());
    });
    fault = Try(name, [&] { operation(result); });
}

void RunSelfEndingTask(const char* name, Kor::Task* task, const std::function<void()>& operation) {
    if (const Ref<MethodFault> fault = Try(name, operation)) EndTask(task, nullptr, fault.Get());
}

}  // namespace PyPexa
