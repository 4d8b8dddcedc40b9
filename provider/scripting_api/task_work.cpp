#include "provider/scripting_api/task_work.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_end.h"
#include "provider/scripting_api/module_state.h"
#include "provider/util/deferred_work.h"

namespace PyPexa {

using Ardel::MethodFault;
using Pexa::PyPexaMOProviderUtil::EndTask;
using Welmo::Ref;

namespace {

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

void RefreshDatastore(DatastoreRefresh refresh) {
    if (refresh == DatastoreRefresh::WithConfig) GetModule().provider->RefreshPexaDatastore();
    if (refresh == DatastoreRefresh::WithoutConfig) GetModule().provider->RefreshPexaDatastoreNoConfig();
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

void PostTask(const CallCounter& counter, const std::string& taskId, const TaskOperation& operation,
              DatastoreRefresh refresh, Welmo::System::WorkQueue* queue) {
    const char* name = counter.name + 2;  // without "Py"
    const auto run = [=, task = GetTask(taskId)] {
        Ref<Ardel::Any> result;
        Ref<MethodFault> fault = Ardel::MakeSystemError("The operation was interrupted");
        const Welmo::OnExit end([&] {
            Try("RefreshPexaDatastore", [&] { RefreshDatastore(refresh); });
            EndTask(Log(), task.Get(), result.Get(), fault.Get());
        });
        fault = Try(name, [&] { operation(task.Get(), result); });
    };
    PostWork(run, queue);
}

void RunSelfEndingTask(const char* name, Kor::Task* task, const std::function<void()>& operation) {
    if (const Ref<MethodFault> fault = Try(name, operation)) EndTask(Log(), task, nullptr, fault.Get());
}

}  // namespace PyPexa
