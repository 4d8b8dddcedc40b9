#include "platform/host_agent/task_manager.h"

#include <gtest/gtest.h>

#include "platform/base_types/faults.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/task_service/task_service.h"

namespace HostAgent {
namespace {

using PexaTaskSvcLib::TASK_CREATED;
using PexaTaskSvcLib::TASK_ERROR;
using PexaTaskSvcLib::TASK_RUNNING;
using PexaTaskSvcLib::TASK_SUCCESS;
using Welmo::Ref;

class Tasks : public testing::Test {
protected:
    Tasks() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        adapter = new Ardel::LocalAdapter(Ardel::GetAdapterServer(), "pexamgmtd");
        manager = new TaskManager;
    }
    ~Tasks() override { manager->Clear(); }

    /// Creates a task, and returns the object through which clients call it.
    Ref<Kor::Task> Create() const {
        Ref<Ardel::MoRef> ref;
        manager->CreateTask("kor.host.PexaSystem.removeDisk", true, ref);
        return Ref<Kor::Task>(dynamic_cast<Kor::Task*>(
            ref->GetType()->CreateStub(ref.Get(), adapter.Get(), Ardel::CreateRequestContext().Get())));
    }

    const Welmo::Test::SimulatedClock clock;
    Ref<Ardel::StubAdapter> adapter;
    Ref<TaskManager> manager;
};

TEST_F(Tasks, IdsAreNotReusedAfterARestart) {
    const Ref<Kor::Task> old = Create();
    manager->Clear();
    manager = new TaskManager;  // the clock shows the same time as at the first start
    Create();
    EXPECT_THROW(old->Cancel(), Ardel::Fault::ManagedObjectNotFound::Exception);
}

TEST_F(Tasks, AreKeptForTenMinutesUnlessTenThousandOthersEnd) {
    const auto end = [&] {
        const Ref<Kor::Task> task = Create();
        task->SetState(TASK_SUCCESS, nullptr, nullptr);
        return task;
    };
    const Ref<Kor::Task> running = Create();
    const Ref<Kor::Task> first = end();
    const Ref<Kor::Task> second = end();
    for (int i = 2; i <= 10'000; i++) end();
    Ref<Kor::TaskInfo> info;
    EXPECT_THROW(first->GetInfo(info), Ardel::Fault::ManagedObjectNotFound::Exception);
    second->GetInfo(info);
    Welmo::Test::SimulatedClock::Advance(600'000'000);
    EXPECT_THROW(second->GetInfo(info), Ardel::Fault::ManagedObjectNotFound::Exception);
    running->GetInfo(info);
    EXPECT_EQ(manager->GetTasks().size(), 1U);
}

TEST_F(Tasks, RejectInvalidAndLateUpdates) {
    const Ref<Kor::Task> task = Create();
    const Ref<Ardel::MethodFault> fault = Ardel::MakeSystemError("failed");
    const auto describe = [&] {
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        return std::pair(info->state, info->progress.GetValueOr(-1));
    };
    using Refused = Ardel::Fault::InvalidArgument::Exception;
    task->SetState(TASK_RUNNING, nullptr, nullptr);
    task->SetProgress(40);
    EXPECT_THROW(task->SetProgress(-7), Refused);
    EXPECT_THROW(task->SetProgress(101), Refused);
    EXPECT_THROW(task->SetState(TASK_CREATED, nullptr, nullptr), Refused);
    EXPECT_THROW(task->SetState(TASK_SUCCESS, nullptr, fault.Get()), Refused);
    EXPECT_THROW(task->SetState(TASK_ERROR + 1, nullptr, nullptr), Refused);
    EXPECT_EQ(describe(), std::pair(int{TASK_RUNNING}, 40));

    using Late = Kor::Fault::InvalidState::Exception;
    task->SetState(TASK_SUCCESS, nullptr, nullptr);
    EXPECT_THROW(task->SetState(TASK_ERROR, nullptr, fault.Get()), Late);
    EXPECT_THROW(task->SetProgress(5), Late);
    task->Cancel();  // clients may cancel a task that has just ended
    EXPECT_EQ(describe(), std::pair(int{TASK_SUCCESS}, 100));
}

}  // namespace
}  // namespace HostAgent
