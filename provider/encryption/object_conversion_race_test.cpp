/*
 * Runs ObjectConversions on several threads against a simulated cluster and checks only that all
 * 40 tasks end with an error. The interleaving isn't controlled, so a task may be canceled,
 * aborted or replaced by a newer request, and the test accepts any of these faults. The
 * application, the agent and the cluster must be set up before the component is created, and the
 * agent is stopped last.
 */
#include <gtest/gtest.h>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/world.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/encryption/object_conversion.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Pexasvc::NewTask;
using Welmo::Ref;

/// Clients start and cancel conversions on several threads. Meanwhile, the main thread aborts conversions, as updates
/// of the configuration do, and finally stops the component. Every task must end.
TEST(ObjectConversionRace, EndsEveryTaskDespiteConcurrentRequestsAndCancels) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent(&HostAgent::GetHostInventory());
    agent.Attach();
    Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
    SimulatedHost::World::Get().Apply([](SimulatedHost::Host& state) {
        SimulatedHost::JoinCluster(state, "0c000000-0000-0000-0000-000000000001", SimulatedHost::DATA_NODE, "", 1);
    });
    const Ref<ObjectConversions> conversions(new ObjectConversions(Welmo::System::SystemFactory::CreateLockable(),
                                                                   KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo(),
                                                                   Welmo::Service::Logger::sDefaultLogger));
    std::vector<Ref<Kor::Task>> tasks(40);
    for (Ref<Kor::Task>& task : tasks) task = NewTask();
    const auto convert = [&](std::size_t first) {
        // One thread takes the even tasks 0 to 38 and the other the odd ones 1 to 39, so no task
        // is requested twice.
        for (std::size_t i = first; i < tasks.size(); i += 2) {
            const Welmo::System::Thread cancelling("cancelling", [&] {
                // The cancellation may come before, during or after the request below.
                if (i % 3 == 0) tasks[i]->Cancel();
            });
            conversions->ConvertObjectsForEncryption(0, tasks[i].Get());
        }
    };
    {
        const Welmo::System::Thread one("one", [&] { convert(0); });
        const Welmo::System::Thread other("other", [&] { convert(1); });
        for (int i = 0; i < 10; ++i) conversions->AbortCurrentTask();
    }
    conversions->Stop();
    EXPECT_TRUE(Welmo::Service::GetApp()->Shutdown());
    // AbortCurrentTask completes its task on a work item, so the results are read only after the
    // shutdown. None can be a success, because that takes five quiet minutes.
    for (const Ref<Kor::Task>& task : tasks) {
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        EXPECT_EQ(info->state, PexaTaskSvcLib::TASK_ERROR);
    }
    agent.Stop();
}

}  // namespace
}  // namespace Hostsvc
