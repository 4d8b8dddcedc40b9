#include "provider/host_system/task_work.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_end.h"
#include "provider/host_system/active_work.h"
#include "provider/util/deferred_work.h"
#include "provider/util/main_log.h"

namespace Hostsvc {

using Ardel::MethodFault;
using Pexa::PyPexaMOProviderUtil::EndTask;
using Welmo::Ref;

namespace {

/// Prevents the daemon from exiting while this object exists. Otherwise, the daemon exits when it is idle.
class PostedWork : public Welmo::ObjectImpl {
public:
    PostedWork() { ActiveWork::OfProcess().Add(); }

protected:
    ~PostedWork() override { ActiveWork::OfProcess().Leave(); }
};

std::function<void()> KeepDaemonAlive(const std::function<void()>& work) {
    return [work, posted = Ref<PostedWork>(new PostedWork)] { work(); };
}

/// Runs the operation. Returns null if it succeeds, otherwise its fault. If it throws another kind of exception, logs
/// the exception and returns a SystemError.
Ref<MethodFault> Try(const std::string& name, const std::function<void()>& operation) {
    try {
        operation();
        return {};
    } catch (const MethodFault::Exception& e) {
        return e.GetFault();
    } catch (const std::exception& e) {
        MainLog().Log(Welmo::LEVEL_ERROR, "Error occurs when invoking %1 with unexpected fault: %2", name, e);
        return Ardel::MakeSystemError(e.what());
    }
}

void RefreshDatastore(PexaSystemProvider& provider, FinalRefresh refresh) {
    if (refresh == FinalRefresh::WithConfig) provider.RefreshPexaDatastore();
    if (refresh == FinalRefresh::WithoutConfig) provider.RefreshPexaDatastoreNoConfig();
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

void PostTask(const Ref<PexaSystemProvider>& provider, const Ref<Kor::Task>& task, const TaskOperation& operation,
              Welmo::System::WorkQueue* queue) {
    const auto run = [=] {
        Ref<Ardel::Any> result;
        Ref<MethodFault> fault = Ardel::MakeSystemError("The operation was interrupted");
        const Welmo::OnExit end([&] {
            Try("RefreshPexaDatastore", [&] { RefreshDatastore(*provider, operation.refresh); });
            EndTask(MainLog(), task.Get(), result.Get(), fault.Get());
        });
        fault = Try(operation.name, [&] { operation.run(task.Get(), result); });
    };
    try {
        PostWork(run, queue);
    } catch (const std::exception& e) {
        EndTask(MainLog(), task.Get(), nullptr, Ardel::MakeSystemError(e.what()).Get());
        throw;
    }
}

void RunSelfEndingTask(const char* name, Kor::Task* task, const std::function<void()>& operation) {
    if (const Ref<MethodFault> fault = Try(name, operation)) EndTask(MainLog(), task, nullptr, fault.Get());
}

}  // namespace Hostsvc
