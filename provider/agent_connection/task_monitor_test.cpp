#include "provider/agent_connection/task_monitor.h"

#include <gtest/gtest.h>

#include "platform/host_agent/agent.h"
#include "platform/host_agent/task.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_end.h"

namespace Pexa::PyPexaMOProviderUtil {
namespace {

using PexaMgmt::QuaydConnection;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

class TaskMonitor : public testing::Test {
protected:
    TaskMonitor() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        agent.Attach();
        InitTaskMonitor();
        Ref<Ardel::MoRef> ref;
        QuaydConnection::GetInstance()->GetTaskManager()->CreateTask("kor.host.PexaSystem.removeDisk", true, ref);
        task = QuaydConnection::GetInstance()->CreateStub<Kor::Task>(ref.Get());
        id = ref->GetId();
    }
    ~TaskMonitor() override { agent.Stop(); }

    void Register() {
        RegisterTaskChangeListener(task.Get(), [this](Kor::Task* canceled, const std::string& name) {
            calls.push_back(canceled->_GetRef()->GetId() + " " + name);
        });
    }

    SimulatedClock clock;
    HostAgent::Agent agent;
    Ref<Kor::Task> task;
    std::string id;
    std::vector<std::string> calls;
};

TEST_F(TaskMonitor, RunsTheCancelCallbackOnce) {
    Register();
    task->SetProgress(10);
    SimulatedClock::Settle();
    EXPECT_TRUE(calls.empty());
    task->Cancel();
    EXPECT_TRUE(calls.empty());  // Cancel() never runs the callback itself
    SimulatedClock::Settle();
    task->Cancel();
    SimulatedClock::Settle();
    task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, nullptr);
    SimulatedClock::Settle();
    EXPECT_EQ(calls, std::vector{id + " kor.host.PexaSystem.removeDisk"});
    EXPECT_FALSE(GetTaskCancelCallback(id));
}

TEST_F(TaskMonitor, RunsTheCallbackIfTheTaskWasAlreadyCanceled) {
    EXPECT_FALSE(GetTaskCancelCallback(id));  // this must not create an entry
    task->Cancel();
    Register();
    SimulatedClock::Settle();
    EXPECT_EQ(calls.size(), 1U);
}

TEST_F(TaskMonitor, RemovesEndedTasks) {
    Register();
    EXPECT_TRUE(GetTaskCancelCallback(id));
    task->SetState(PexaTaskSvcLib::TASK_SUCCESS, nullptr, nullptr);
    SimulatedClock::Settle();
    EXPECT_FALSE(GetTaskCancelCallback(id));
    // The host agent removes a task ten minutes after its end.
    SimulatedClock::Advance(599'000'000);
    EXPECT_EQ(agent.State().tasks.size(), 1U);
    SimulatedClock::Advance(2'000'000);
    EXPECT_TRUE(agent.State().tasks.empty());
    EXPECT_THROW(Register(), Ardel::Fault::ManagedObjectNotFound::Exception);
    EXPECT_FALSE(GetTaskCancelCallback(id));
}

/// A task whose end is refused the given number of times. The host agent returns no information about it.
class FailingTask : public HostAgent::Task {
public:
    explicit FailingTask(int failures) : Task("failing", "failing", true, [] {}), _failures(failures) {}
    void GetInfo(Ref<Kor::TaskInfo>& result) override { result = nullptr; }
    void SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) override {
        if (_failures-- > 0) throw Welmo::ConnectionException("gone");
        Task::SetState(state, result, fault);
        end = Welmo::Clock::MonotonicMicros();
    }
    std::int64_t end = 0;

private:
    int _failures;
};

TEST_F(TaskMonitor, EndTaskRetriesUntilTheAgentAccepts) {
    constexpr std::int64_t kSecond = 1'000'000;
    for (const auto& [failures, seconds] : {std::pair{0, 0}, {10, 10}, {11, 20}, {1000, 9910}, {9000, -1}}) {
        SCOPED_TRACE(failures);
        const Ref<FailingTask> failingTask(new FailingTask(failures));
        const Welmo::Test::LogCapture log;
        const std::int64_t start = Welmo::Clock::MonotonicMicros();
        EndTask(*Welmo::Service::Logger::sDefaultLogger, failingTask.Get(), nullptr, nullptr);
        EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, std::min(failures, 10) * kSecond);
        EXPECT_EQ(GetRunningTaskCount(), failures > 10 ? 1 : 0);
        SimulatedClock::Advance(100'000 * kSecond);
        EXPECT_EQ(failingTask->end, seconds < 0 ? 0 : start + seconds * kSecond);
        EXPECT_EQ(GetRunningTaskCount(), 0);
        EXPECT_EQ(log.Count("Failed to set task state: "), failures > 0 ? 1 : 0);
    }
}

TEST_F(TaskMonitor, EndTaskStopsIfTheTaskHasAlreadyEnded) {
    task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, nullptr);
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    EndTask(*Welmo::Service::Logger::sDefaultLogger, task.Get(), nullptr, nullptr);
    EXPECT_EQ(Welmo::Clock::MonotonicMicros(), start);
    EXPECT_EQ(GetRunningTaskCount(), 0);
}

class Listener : public PexaTaskSvcLib::TaskChangeListener, public Welmo::ObjectImpl {
public:
    void NotifyChange(Kor::TaskInfo* info, bool destroyed) override {
        events += destroyed ? "gone" : std::to_string(info->state) + " ";
    }
    std::string events;
};

TEST_F(TaskMonitor, NotifiesListenersUntilTheTaskIsDestroyed) {
    const Ref<Listener> listener(new Listener);
    PexaTaskSvcLib::RegisterChangeListenerForPublicTask(task->_GetRef(), listener.Get());
    SimulatedClock::Settle();
    task->SetState(PexaTaskSvcLib::TASK_RUNNING, nullptr, nullptr);
    SimulatedClock::Settle();
    task->SetState(PexaTaskSvcLib::TASK_SUCCESS, nullptr, nullptr);
    SimulatedClock::Advance(600'000'000);
    EXPECT_EQ(listener->events, "0 1 2 gone");
    EXPECT_EQ(listener->GetRefCount(), 1);
}

}  // namespace
}  // namespace Pexa::PyPexaMOProviderUtil
