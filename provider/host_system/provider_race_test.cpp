/*
 * Stresses one provider on a simulated host by calling it from several threads at the same time.
 * The fixture sets up the application, the agent and the provider anew for each test. In both
 * tests, one thread adds and removes the fixture's single disk group, while others refresh the
 * provider and either query it or change the cluster. The threads interleave differently from run
 * to run, so a check must either hold for every order or wait until the threads have ended.
 */
#include <gtest/gtest.h>

#include "platform/host_agent/agent.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/host_system/kelm_provider.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::DiskMapping;
using Pexasvc::NewTask;
using Welmo::Ref;

Ref<Kor::Host::ScsiDisk> Disk(const char* name, bool isSsd) {
    Ref<Kor::Host::ScsiDisk> disk(new Kor::Host::ScsiDisk);
    disk->canonicalName = std::string(name);
    disk->ssd = isSsd;
    return disk;
}

class ProviderRace : public testing::Test {
protected:
    ProviderRace() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        agent.Attach();
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        CreatePexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 0, true, {}, {}, provider);
        provider->Initialize();
    }
    // The provider stops while the application still runs, and the agent stops last. The members
    // are destroyed after this body: first the reference to the provider, and last the root
    // folder.
    ~ProviderRace() override {
        provider->Stop();
        EXPECT_TRUE(Welmo::Service::GetApp()->Shutdown());
        agent.Stop();
    }

    static Ref<PexaSystemProvider::Mappings> MakeMappings() {
        const Ref<PexaSystemProvider::Mappings> mappings(new PexaSystemProvider::Mappings);
        const Ref<DiskMapping> mapping(new DiskMapping);
        mapping->ssd = Disk("naa.ssd0", true);
        mapping->GetNonSsd()->push_back(Disk("naa.cap0", false));
        mappings->push_back(mapping);
        return mappings;
    }
    // Holds the guard during the whole refresh, as the second test does when it calls the
    // membership component directly. The disk operations and queries in these tests are called
    // without a guard.
    void Refresh() const {
        const ProviderGuard guard(provider);
        provider->Refresh();
    }

    const Welmo::Test::RootFolder root;
    HostAgent::Agent agent{&HostAgent::GetHostInventory()};
    // All threads share this one group of naa.ssd0 and naa.cap0, so the host alternates between no
    // group and one group.
    const Ref<PexaSystemProvider::Mappings> mappings = MakeMappings();
    Ref<PexaSystemProvider> provider;
};

/// One thread adds and removes a disk group repeatedly, and cancels each removal at a random moment. Meanwhile, other
/// threads query the disks, refresh the provider and send notifications.
TEST_F(ProviderRace, ChangesDisksDuringQueriesAndNotifications) {
    SimulatedHost::World::Get().Apply([](SimulatedHost::Host& state) {
        SimulatedHost::JoinCluster(state, "0c000000-0000-0000-0000-000000000001", 0, "", 1);
        state.cleanupSeconds = 0;
    });
    Refresh();
    const Ref<Kor::Host::MaintenanceSpec> evacuation = Pexasvc::Evacuation();
    const Welmo::System::Thread changing("changing", [&] {
        for (int i = 0; i < 30; i++) {
            Ref<Ardel::Any> result;
            provider->InitializeDisks(mappings.Get(), {}, NewTask().Get(), result);
            const Ref<Kor::Task> task = NewTask();
            // Races with the removal below. The cancel may arrive before, during or after it, so
            // the removal may succeed or throw RequestCanceled. The lambda refers to `task`, which
            // is declared earlier and therefore outlives this thread object.
            const Welmo::System::Thread canceling("canceling", [&] { task->Cancel(); });
            try {
                provider->RemoveDiskMapping(mappings.Get(), evacuation.Get(), {}, "User", 1, task.Get(), result);
            } catch (const Ardel::Fault::RequestCanceled::Exception&) {
                // Repeats the removal with a new task that nobody cancels, so that the next round
                // can add the group again.
                provider->RemoveDiskMapping(mappings.Get(), evacuation.Get(), {}, "User", 0, NewTask().Get(), result);
            }
        }
    });
    const Welmo::System::Thread querying("querying", [&] {
        for (int i = 0; i < 100; i++) {
            Ref<Pexasvc::DiskResults> disks;
            provider->QueryDisksForPexa(nullptr, disks);
            // The number of disks must not depend on whether the group exists at this moment.
            EXPECT_EQ(disks->size(), 6U);
            Ref<Kor::Pexa::Host::ConfigInfo> config;
            provider->GetConfig(config, i % 2 == 0, false);
            EXPECT_LE(config->storageInfo->diskMapping->size(), 1U);
        }
    });
    for (int i = 0; i < 100; i++) {
        provider->QueueThrottledNotify("tag", [] {}, 0);
        Refresh();
    }
}

/// The host joins and leaves a cluster repeatedly. Meanwhile, its disks change, and a neighbor host dies and returns.
/// At the end, the directory must contain the cluster's correct capacity.
TEST_F(ProviderRace, PublishesTheRightCapacityAfterConcurrentChanges) {
    const std::string cluster = "0c000000-0000-0000-0000-000000000001";
    const auto change = [](const SimulatedHost::World::Change& change) { SimulatedHost::World::Get().Apply(change); };
    change([&](SimulatedHost::Host& state) {
        SimulatedHost::AddNode(state, cluster, {.name = "b", .disks = 3, .gb = 1000, .usedGb = 700});
    });
    // The cast to a reference throws std::bad_cast if the factory created a different type.
    auto& membership = dynamic_cast<PexaSystemKelmProvider&>(*provider).GetComponents().Get<Membership>();
    const auto join = [&] {
        const ProviderGuard guard(provider);
        membership.JoinCluster(cluster, false, 0, "", 1);
    };
    {
        const Welmo::System::Thread joining("joining", [&] {
            for (int i = 0; i < 20; ++i) {
                join();
                // join() has already released its own guard here, so other threads can run between
                // joining and leaving.
                const ProviderGuard guard(provider);
                membership.LeaveCluster("");
            }
            // After 20 pairs of joining and leaving, this last call makes the host a member. The
            // claiming thread likewise ends by adding the group, so the final state is the same
            // whichever thread finishes first.
            join();
        });
        const Welmo::System::Thread claiming("claiming", [&] {
            Ref<Ardel::Any> result;
            for (int i = 0; i < 20; ++i) {
                provider->InitializeDisks(mappings.Get(), {}, NewTask().Get(), result);
                provider->RemoveDiskMapping(mappings.Get(), nullptr, {}, "User", 0, NewTask().Get(), result);
            }
            provider->InitializeDisks(mappings.Get(), {}, NewTask().Get(), result);
        });
        const Welmo::System::Thread refreshing("refreshing", [&] {
            for (int i = 0; i < 50; ++i) Refresh();
        });
        // The count is odd on purpose: in the last round i is 40, and 40 % 2 is 0, so b ends up
        // dead. Its disks and its 700 GB of used data must then be missing from the capacity
        // below, which leaves the size of naa.cap0 and 0 used.
        for (int i = 0; i < 41; ++i) {
            change([&](SimulatedHost::Host& state) {
                SimulatedHost::ChangeNode(state, "b", [&](SimulatedHost::Node& node) { node.alive = i % 2 == 1; });
            });
        }
    }
    // The simulated clock exists from here on, after the threads' block. Advancing it by 120 s
    // gives delayed updates time to reach the directory.
    const Welmo::Test::SimulatedClock clock;
    Welmo::Test::SimulatedClock::Advance(120'000'000);
    std::uint64_t total = 0;
    std::uint64_t used = 0;
    std::uint64_t unused = 0;
    KelmCtl::Pexa::PexaUtil::GetCapacityFromQUILM({}, total, used, unused, unused, unused);
    const auto state = SimulatedHost::World::Get().Read();
    EXPECT_EQ(total, SimulatedHost::FindDisk(*state, "naa.cap0")->size);
    EXPECT_EQ(used, 0U);
}

}  // namespace
}  // namespace Hostsvc
