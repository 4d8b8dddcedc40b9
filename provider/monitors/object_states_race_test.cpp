/*
 * Stresses the monitor with real threads: one moves objects between two nodes, while the others
 * watch and unwatch the same objects. Afterwards a fixed half of the objects is watched, and the
 * last report for each must match its final directory entry. Leaving the cluster then shows which
 * subscriptions still exist, so both lost and leftover ones are found.
 */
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

void WriteState(uint64_t object, uint32_t stateBits, const PEXAUUID& owner) {
    PexaConfigurationPolicyState state{};
    state.state = stateBits;
    state.statePresent = 1;
    Quilm::Directory::Get().WriteEntry(kCluster, Header(QUILM_TYPE_CONFIG_STATUS, Uuid(object), owner),
                                       MakePayload(state));
}

/// Moves an object from one node to another, in the same steps as a real cluster.
void Move(uint64_t object, uint32_t stateBits, const PEXAUUID& from, const PEXAUUID& to) {
    Quilm::Directory& directory = Quilm::Directory::Get();
    // The candidate entry must exist before the old state entry is removed and until the new one
    // is written. In between, it is the sign that the object is moving; without it, the monitor
    // could report a deletion.
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(object), to));
    directory.RemoveEntry(kCluster, Header(QUILM_TYPE_CONFIG_STATUS, Uuid(object), from));
    WriteState(object, stateBits, to);
    directory.RemoveEntry(kCluster, Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(object), to));
}

TEST(ObjectStatesRace, ReportsTheFinalStatusAndSubscribesOnlyToWatchedObjects) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent{&HostAgent::GetHostInventory()};
    agent.Attach();
    Quilm::Directory& directory = Quilm::Directory::Get();
    directory.SetNodeUuid(kThisNode);
    directory.JoinCluster(kCluster);
    PexaObjectStateMonitor& monitor = *PexaObjectStateMonitor::GetInstance();
    std::map<std::string, bool> reported;
    monitor.SetObjStatusCallback([&](const PexaObjectStateMonitor::StatusChanges& changes) {
        for (const Ardel::KeyAnyValue* change : changes) {
            const auto& bits = dynamic_cast<const Ardel::Array<bool>&>(*change->value);
            EXPECT_FALSE(bits[1]) << "no object was deleted";
            reported[change->key] = bits[0];
        }
    });
    // The first round moves the objects away from this node, so they must start here.
    for (uint64_t object = 0; object < kObjects; ++object) WriteState(object, kServing, kThisNode);

    constexpr int kRounds = 100;
    constexpr int kThreads = 4;
    // Thread 0 writes to the directory. The other three make the same calls in the same order, so
    // they often compete for the same object.
    Welmo::Test::RunTogether(kThreads, [&](int thread) {
        for (int round = 0; round < kRounds; ++round) {
            for (uint64_t object = 0; object < kObjects; ++object) {
                if (thread == 0) {  // after the last round, only the objects with even numbers are accessible
                    // In the last round, 99, object 0 gives 99 % 2 == 1 and serves, while object 1
                    // gives 100 % 2 == 0 and doesn't.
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
        // Selects objects 0, 1, 4, 5 and so on: 20 of the 40, half of them accessible. One call of
        // UnwatchObject() is enough for the rest, however often they were watched.
        if (object % 4 < 2) {
            monitor.WatchObject(kCluster, Uuid(object));
            watched.insert(Uuid(object));
        } else {
            monitor.UnwatchObject(kCluster, Uuid(object));
        }
    }

    const Welmo::Test::SimulatedClock clock;
    // 30 s leave room for several rounds of the 5 s timers.
    Welmo::Test::SimulatedClock::Advance(30'000'000);
    for (uint64_t object = 0; object < kObjects; ++object) {
        if (!watched.contains(Uuid(object))) continue;
        const auto lastReport = reported.find(PexaUuidToText(Uuid(object)));
        ASSERT_NE(lastReport, reported.end()) << object;
        EXPECT_EQ(lastReport->second, object % 2 == 0) << object;
    }
    // When the host leaves the cluster, the callback is called for each object that still has a subscription.
    std::set<PEXAUUID> ended;
    monitor.SetObjConfigStatusCallback([&](const PEXAUUID& object, const PEXAUUID&, bool isSubscribed) {
        // Setting the callback also causes calls for objects that are still subscribed. They are
        // ignored here.
        if (!isSubscribed) ended.insert(object);
    });
    directory.LeaveCluster(kCluster);
    Welmo::Test::SimulatedClock::Settle();
    // A missing object has lost its subscription, and an additional one was still subscribed after
    // it was unwatched.
    EXPECT_EQ(ended, watched);
    agent.Stop();
}

}  // namespace
