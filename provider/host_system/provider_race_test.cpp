#include <gtest/gtest.h>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/host_system/provider.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::DiskMapping;
using Welmo::Ref;

Ref<Kor::Host::ScsiDisk> Disk(const char* name, bool isSsd) {
    Ref<Kor::Host::ScsiDisk> disk(new Kor::Host::ScsiDisk);
    disk->canonicalName = std::string(name);
    disk->ssd = isSsd;
    return disk;
}

/// Disks are claimed and given back, and every removal is cancelled at some moment, while others ask and are told.
TEST(ProviderRace, ChangesQueriesAndNoticesMeet) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent(&HostAgent::GetHostInventory());
    agent.Attach();
    Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
    Ref<PexaSystemProvider> provider;
    CreatePexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 0, true, {}, provider);
    provider->Initialize();

    const auto createTask = [] {
        Ref<Ardel::MoRef> ref;
        PexaMgmt::QuaydConnection* connection = PexaMgmt::QuaydConnection::GetInstance();
        connection->GetTaskManager()->CreateTask("kor.host.PexaSystem.removeDisk", true, ref);
        const Ref<Kor::Task> task = connection->CreateStub<Kor::Task>(ref.Get());
        task->SetState(PexaTaskSvcLib::TASK_RUNNING, nullptr, nullptr);
        return task;
    };
    const Ref<PexaSystemProvider::Mappings> mappings(new PexaSystemProvider::Mappings);
    const Ref<DiskMapping> mapping(new DiskMapping);
    mapping->ssd = Disk("naa.ssd0", true);
    mapping->GetNonSsd()->push_back(Disk("naa.cap0", false));
    mappings->push_back(mapping);
    {
        const Welmo::System::Thread changing("changing", [&] {
            for (int i = 0; i < 30; i++) {
                Ref<Ardel::Any> result;
                provider->InitializeDisks(mappings.Get(), {}, createTask().Get(), result);
                const Ref<Kor::Task> task = createTask();
                const Welmo::System::Thread cancelling("cancelling", [&] { task->Cancel(); });
                try {
                    provider->RemoveDiskMapping(mappings.Get(), nullptr, "User", 1, task.Get(), result);
                } catch (const Ardel::Fault::RequestCanceled::Exception&) {
                    provider->RemoveDiskMapping(mappings.Get(), nullptr, "User", 1, createTask().Get(), result);
                }
            }
        });
        const Welmo::System::Thread asking("asking", [&] {
            for (int i = 0; i < 100; i++) {
                Ref<Pexasvc::DiskResults> disks;
                provider->QueryDisksForPexa(nullptr, disks);
                EXPECT_EQ(disks->size(), 6U);
                Ref<Kor::Pexa::Host::ConfigInfo> config;
                provider->GetConfig(config, i % 2 == 0, false);
                EXPECT_LE(config->storageInfo->diskMapping->size(), 1U);
            }
        });
        for (int i = 0; i < 100; i++) {
            provider->QueueThrottledNotify("tag", [] {}, 0);
            const ProviderGuard guard(provider);
            provider->Refresh();
        }
    }
    provider->Stop();
    EXPECT_TRUE(Welmo::Service::GetApp()->Shutdown());
    agent.Stop();
}

}  // namespace
}  // namespace Hostsvc
