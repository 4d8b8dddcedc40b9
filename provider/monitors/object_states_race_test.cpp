#include <gtest/gtest.h>

#include <map>
#include <set>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/testing/run_together.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/monitors/object_states.h"

namespace {

using namespace Quilm::Test;

constexpr uint64_t kObjects = 40;
constexpr uint32_t kServing = 7;
constexpr uint32_t kAllPathsDown = 0x20;

void WriteState(uint64_t object, uint32_t word, const PEXAUUID& owner) {
    PexaConfigurationPolicyState state{};
    state.state = word;
    state.statePresent = 1;
    Quilm::Directory::Get().WriteEntry(kCluster, Header(QUILM_TYPE_CONFIG_STATUS, Uuid(object), owner),
                                       MakePayload(state));
}

/// To the other of two nodes, as a cluster does it.
void Move(uint64_t object, uint32_t word, const PEXAUUID& from, const PEXAUUID& to) {
    Quilm::Directory& directory = Quilm::Directory::Get();
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(object), to));
    directory.RemoveEntry(kCluster, Header(QUILM_TYPE_CONFIG_STATUS, Uuid(object), from));
    WriteState(object, word, to);
    directory.RemoveEntry(kCluster, Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(object), to));
}

TEST(ObjectStatesRace, TheLastWordOnWatchedObjectsIsTrueAndTheOthersAreNotFollowed) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent{&HostAgent::GetHostInventory()};
    agent.Attach();
    Quilm::Directory& directory = Quilm::Directory::Get();
    directory.SetNodeUuid(kThisNode);
    directory.JoinCluster(kCluster);
    PexaObjectStateMonitor& monitor = *PexaObjectStateMonitor::GetInstance();
    std::map<std::string, bool> told;
    monitor.SetObjStatusCallback([&](const PexaObjectStateMonitor::StatusChanges& changes) {
        for (const Ardel::KeyAnyValue* change : changes) {
            const auto& bits = dynamic_cast<const Ardel::Array<bool>&>(*change->value);
            EXPECT_FALSE(bits[1]) << "none was ever gone";
            told[change->key] = bits[0];
        }
    });
    for (uint64_t object = 0; object < kObjects; ++object) WriteState(object, kServing, kThisNode);

    constexpr int kRounds = 100;
    constexpr int kThreads = 4;
    Welmo::Test::RunTogether(kThreads, [&](int thread) {
        for (int round = 0; round < kRounds; ++round) {
            for (uint64_t object = 0; object < kObjects; ++object) {
                if (thread == 0) {  // in the end the even ones serve
                    const bool serves = (object + static_cast<uint64_t>(round)) % 2 == 1;
                    const bool isBack = round % 2 == 1;
                    Move(object, serves ? kServing : kAllPathsDown, isBack ? kOtherNode : kThisNode,
                         isBack ? kThisNode : kOtherNode);
                } else if ((object + static_cast<uint64_t>(round)) % 3 == 0) {
                    monitor.UnwatchObject(kCluster, Uuid(object));
                } else {
                    monitor.WatchObject(kCluster, Uuid(object));
                }
            }
        }
    });
    std::set<PEXAUUID> watched;
    for (uint64_t object = 0; object < kObjects; ++object) {
        if (object % 4 < 2) {
            monitor.WatchObject(kCluster, Uuid(object));
            watched.insert(Uuid(object));
        } else {
            monitor.UnwatchObject(kCluster, Uuid(object));
        }
    }

    const Welmo::Test::SimulatedClock clock;
    Welmo::Test::SimulatedClock::Advance(30'000'000);
    for (uint64_t object = 0; object < kObjects; ++object) {
        if (!watched.contains(Uuid(object))) continue;
        const auto word = told.find(PexaUuidToText(Uuid(object)));
        ASSERT_NE(word, told.end()) << object;
        EXPECT_EQ(word->second, object % 2 == 0) << object;
    }
    // Whatever is still subscribed ends with the cluster.
    std::set<PEXAUUID> ended;
    monitor.SetObjConfigStatusCallback([&](const PEXAUUID& object, const PEXAUUID&, bool isFollowed) {
        if (!isFollowed) ended.insert(object);
    });
    directory.LeaveCluster(kCluster);
    Welmo::Test::SimulatedClock::Settle();
    EXPECT_EQ(ended, watched);
    agent.Stop();
}

}  // namespace
