/*
 * Tests the monitor against a simulated host, cluster directory and host agent. CallGate makes
 * chosen calls fail or wait, and the simulated clock moves the monitor's 5 s timers, so the tests
 * can check at which second a report arrives. The fixture's status callback collects what the host
 * agent has accepted, and NextReports() returns it piece by piece. Expected delays add up from 5 s
 * for a retry and 5 s for collecting changes.
 */
#include "provider/monitors/object_states.h"

#include <gmock/gmock.h>

#include <set>

#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/objects.h"
#include "provider/testing/host.h"

namespace {

using SimulatedHost::Host;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Welmo::CallGate;
using Welmo::Test::SimulatedClock;

// The simulated clock counts microseconds.
constexpr std::int64_t kSecond = 1'000'000;
constexpr const char* kStatusProperty = "vm.objectMonitor.objStatusChanged";
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOtherCluster = "0c000000-0000-0000-0000-000000000002";
const std::string kObject = "0e000000-0000-0000-0000-000000000001";

PEXAUUID ToUuid(const std::string& text) {
    PEXAUUID uuid{};
    EXPECT_TRUE(PexaUuidFromText(text, uuid)) << text;
    return uuid;
}

/// Tests with a single object. Its only copy is on this host's disk h1. The cluster has a second host, b.
class ObjectStates : public Pexasvc::BackendTest {
protected:
    ObjectStates() {
        SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
        ChangeHost([](Host& state) { SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1); });
        ChangeHost([](Host& state) {
            SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 1000});
            SimulatedHost::AddObject(state, {.uuid = kObject}, "h1");
        });
        SimulatedHost::World::Get().Own();
        monitor.SetObjStatusCallback([this](const PexaObjectStateMonitor::StatusChanges& changes) {
            batchSizes.push_back(changes.size());
            for (const Ardel::KeyAnyValue* change : changes) {
                const auto& bits = dynamic_cast<const Ardel::Array<bool>&>(*change->value);
                EXPECT_EQ(bits.size(), 2U);
                // The first boolean says accessible, the second deleted. If both are false, the
                // object exists but can't be used.
                reports.push_back(bits[0] ? "accessible" : bits[1] ? "deleted" : "inaccessible");
                EXPECT_FALSE(bits[0] && bits[1]);
                uuids.push_back(ToUuid(change->key));
            }
        });
    }
    // Removes failures and holds that a test has left behind, so that they don't affect the next
    // one.
    ~ObjectStates() override { CallGate::Reset(); }

    /// Advances the clock, and returns the statuses that the host agent has received since the last call.
    std::vector<std::string> NextReports(int seconds = 5) {
        SimulatedClock::Advance(seconds * kSecond);
        // Empties `reports` only. `uuids` and `batchSizes` keep growing during the whole test.
        return std::exchange(reports, {});
    }
    static void PullDisk() {
        ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h1"); });
    }
    static void ReturnDisk() {
        ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h1"), SimulatedHost::MountDisks(state); });
    }
    /// Writes the directory entry that contains the object's state.
    static void WriteState(const PEXAUUID& object, uint32_t word, const PEXAUUID& owner = Quilm::Test::kOtherNode,
                           bool isHealthy = true) {
        PexaConfigurationPolicyState state{};
        state.state = word;
        state.statePresent = 1;
        QUILMEntryHeader header = Quilm::Test::Header(QUILM_TYPE_CONFIG_STATUS, object, owner);
        // Without flags the entry counts as unhealthy, while its owner stays as given. This
        // separates a dead owner from a missing one.
        if (!isHealthy) header.flags = 0;
        Quilm::Directory::Get().WriteEntry(ToUuid(kCluster), header, MakePayload(state));
    }

    PexaObjectStateMonitor& monitor = *PexaObjectStateMonitor::GetInstance();
    const PEXAUUID object = ToUuid(kObject);
    std::vector<std::string> reports;
    std::vector<PEXAUUID> uuids;
    std::vector<size_t> batchSizes;
};

TEST_F(ObjectStates, ReportsStatusChangesOfWatchedObjects) {
    constexpr const char* kInit = "vm.objectMonitor.init";
    // The init message fails twice, at 0 s and at 5 s. The third attempt at 10 s succeeds.
    CallGate::Fail(
        "HostAgent.UpdatePexaProperty", kInit, [] { throw Welmo::ConnectionException("connection lost"); }, 0, 2);
    monitor.Init();
    monitor.WatchObject({}, object);
    EXPECT_THAT(NextReports(4), IsEmpty());
    // The status goes out at 5 s, although the init message has just failed again.
    EXPECT_THAT(NextReports(1), ElementsAre("accessible"));
    EXPECT_FALSE(agent->State().updates.contains(kInit));
    EXPECT_THAT(NextReports(), ElementsAre("accessible")) << "sent again after the init message";
    EXPECT_TRUE(agent->State().updates.contains(kInit));
    const auto& last =
        dynamic_cast<const Ardel::DataArray<Ardel::KeyAnyValue>&>(*agent->State().updates[kStatusProperty]);
    ASSERT_THAT(last, SizeIs(1));
    EXPECT_EQ(last[0]->key, kObject);

    PullDisk();
    EXPECT_THAT(NextReports(), ElementsAre("inaccessible"));
    ReturnDisk();
    EXPECT_THAT(NextReports(), ElementsAre("accessible"));
    ChangeHost([](Host& state) {
        SimulatedHost::MoveObject(state, SimulatedHost::GetObject(state, kObject), "b");
        state.moveSeconds = 12;
    });
    // The move takes 12 s. Reads during this time leave the last status unchanged, and it is the
    // same afterwards, so there is nothing to report.
    EXPECT_THAT(NextReports(60), IsEmpty());
    EXPECT_EQ(SimulatedHost::World::Get().Read()->objects[0].nextOwner, "") << "the move hasn't finished";
    monitor.WatchObject({}, object);
    EXPECT_THAT(NextReports(), ElementsAre("accessible")) << "another watch must report the current status";

    ChangeHost([](Host& state) { SimulatedHost::RemoveObject(state, kObject); });
    EXPECT_THAT(NextReports(), ElementsAre("deleted"));
    // The object was watched twice, but one call ends both watches, so the new object with the
    // same uuid isn't reported.
    monitor.UnwatchObject({}, object);
    ChangeHost([](Host& state) { SimulatedHost::AddObject(state, {.uuid = kObject}, "h1"); });
    EXPECT_THAT(NextReports(60), IsEmpty());
}

TEST_F(ObjectStates, ReportsObjectsThatAreDeletedWhileTheyMove) {
    monitor.WatchObject({}, object);
    NextReports();
    ChangeHost([](Host& state) {
        // The move outlasts the test, so the object is removed while its transfer is still in
        // progress.
        state.moveSeconds = 1000;
        SimulatedHost::MoveObject(state, SimulatedHost::GetObject(state, kObject), "b");
    });
    EXPECT_THAT(NextReports(60), IsEmpty());
    ChangeHost([](Host& state) { SimulatedHost::RemoveObject(state, kObject); });
    // Up to 5 s pass until the next read, and 5 s more until the change is sent.
    EXPECT_THAT(NextReports(10), ElementsAre("deleted"));
}

TEST_F(ObjectStates, RetriesFailedSubscriptionsReadsAndReports) {
    CallGate::Fail("QUILM_SubscribeForCluster", "CONFIG_STATUS", KELM_NO_MEMORY);
    monitor.WatchObject({}, object);
    // The second attempt to subscribe comes after 5 s, and the status is sent 5 s later.
    EXPECT_THAT(NextReports(10), ElementsAre("accessible"));

    // While the status can't be read, the last known status remains valid.
    PullDisk();
    ReturnDisk();
    CallGate::Fail("QUILM_FindFullEntryByQueryForCluster", "CONFIG_STATUS", KELM_TIMEOUT, 0, 3);
    // Once reading works again, the status is the same as before the failures, so no change is
    // reported.
    EXPECT_THAT(NextReports(60), IsEmpty());
    CallGate::Fail("QUILM_FindFullEntryByQueryForCluster", "CONFIG_STATUS", KELM_TIMEOUT);
    PullDisk();
    // The failed read is repeated at 5 s, and its result is sent at 10 s.
    EXPECT_THAT(NextReports(9), IsEmpty());
    EXPECT_THAT(NextReports(1), ElementsAre("inaccessible"));

    const auto refuse = [](int times) {
        CallGate::Fail(
            "HostAgent.UpdatePexaProperty", kStatusProperty,
            [] { throw Welmo::ConnectionException("connection lost"); }, 0, times);
    };
    refuse(1);
    ReturnDisk();
    // The first message is refused at 5 s, and the same status is sent again at 10 s.
    EXPECT_THAT(NextReports(9), IsEmpty());
    EXPECT_THAT(NextReports(1), ElementsAre("accessible"));
    // The message at 5 s is refused. The disk returns at 6 s, and its status replaces the waiting
    // one. The message at 10 s is refused, too, so the one at 15 s is the first to arrive.
    refuse(2);
    PullDisk();
    EXPECT_THAT(NextReports(6), IsEmpty());
    ReturnDisk();
    EXPECT_THAT(NextReports(60), ElementsAre("accessible")) << "the refused status is outdated";
}

TEST_F(ObjectStates, WatchesObjectsAsSoonAsTheDirectoryClientCanBeOpened) {
    // If each attempt uses up one failure, those at 0, 5, 10, 15 and 20 s fail. The one at 25 s
    // succeeds, and the status arrives at 30 s.
    CallGate::Fail("QUILM_Initialize", "", KELM_TIMEOUT, 0, 5);
    monitor.WatchObject({}, object);
    EXPECT_THAT(NextReports(60), ElementsAre("accessible"));
}

TEST_F(ObjectStates, DoesNotResendARefusedStatusAfterANewerOne) {
    // One object more than fits into a batch, so that a second batch follows the refused one in
    // the same round.
    constexpr uint64_t kMoreThanOneBatch = 301;
    for (uint64_t i = 1; i <= kMoreThanOneBatch; ++i) {
        WriteState(Quilm::Test::Uuid(i), 7);
        monitor.WatchObject({}, Quilm::Test::Uuid(i));
    }
    CallGate::Fail("HostAgent.UpdatePexaProperty", kStatusProperty,
                   [] { throw Welmo::ConnectionException("connection lost"); });
    // The first message waits here before it fails, which gives the test time to change an object
    // of that batch.
    CallGate::Hold("HostAgent.UpdatePexaProperty", kStatusProperty);
    EXPECT_THAT(NextReports(), IsEmpty());
    const PEXAUUID changed = Quilm::Test::Uuid(1);  // belongs to the batch that the host agent is refusing
    WriteState(changed, 0x20);
    // Lets the monitor read the new status, which then joins object 301 in the second batch.
    SimulatedClock::Settle();
    CallGate::Release("HostAgent.UpdatePexaProperty", kStatusProperty);
    const std::vector<std::string> all = NextReports(60);
    const auto last = std::ranges::find(uuids.rbegin(), uuids.rend(), changed);
    ASSERT_NE(last, uuids.rend());
    // `uuids` and `all` end with the same report, so the distance from the end fits both. The
    // second batch brings objects 1 and 301, and the repeated one the other 299. Object 1 is thus
    // 300 places from the end, at index 301 - 1 - 300 = 0.
    EXPECT_EQ(all.at(all.size() - 1 - static_cast<size_t>(last - uuids.rbegin())), "inaccessible");
    // The refused statuses of the other objects must still arrive.
    EXPECT_EQ(std::set<PEXAUUID>(uuids.begin(), uuids.end()).size(), kMoreThanOneBatch);
}

TEST_F(ObjectStates, KeepsTheSubscriptionIfTwoThreadsSubscribeAtOnce) {
    // While one thread subscribes to the object, a retry timer finds that the object has no subscription yet, and
    // subscribes, too. A failure for another object has started this timer.
    CallGate::Fail("QUILM_SubscribeForCluster", "CONFIG_STATUS", KELM_NO_MEMORY);
    monitor.WatchObject({}, Quilm::Test::Uuid(1));
    // Ends the watch, but the retry timer that its failure has started keeps running.
    monitor.UnwatchObject({}, Quilm::Test::Uuid(1));
    CallGate::Hold("QUILM_SubscribeForCluster", "CONFIG_STATUS");
    // WatchObject() blocks in the held call, so it needs its own thread while the test advances
    // the clock.
    const Welmo::System::Thread watching("watching", [&] { monitor.WatchObject({}, object); });
    EXPECT_THAT(NextReports(), IsEmpty());
    CallGate::Release("QUILM_SubscribeForCluster", "CONFIG_STATUS");
    NextReports(60);
    PullDisk();
    // A report of a new change proves that the subscription has survived both attempts.
    EXPECT_THAT(NextReports(), ElementsAre("inaccessible"));
}

TEST_F(ObjectStates, KeepsWatchingAfterAnEarlierWatchInAnotherClusterEnds) {
    Quilm::Directory::Get().JoinCluster(ToUuid(kOtherCluster));
    // While this watch is still subscribing in the wrong cluster, a second watch with the right cluster replaces it.
    CallGate::Fail("QUILM_SubscribeForCluster", "CONFIG_STATUS", [&] {
        monitor.UnwatchObject(ToUuid(kOtherCluster), object);
        monitor.WatchObject(ToUuid(kCluster), object);
    });
    monitor.WatchObject(ToUuid(kOtherCluster), object);
    EXPECT_THAT(NextReports(60), ElementsAre("accessible"));
}

TEST_F(ObjectStates, ContinuesWhenTheObjectsClusterIsAvailableAgain) {
    Quilm::Directory& directory = Quilm::Directory::Get();
    monitor.WatchObject({}, object);
    NextReports();
    directory.SetClusterReady(ToUuid(kCluster), false);
    EXPECT_THAT(NextReports(60), IsEmpty());
    directory.SetClusterReady(ToUuid(kCluster), true);
    // The status hasn't changed, but it is reported again, because the end of the subscription
    // made the monitor forget it.
    EXPECT_THAT(NextReports(10), ElementsAre("accessible"));
    PullDisk();
    EXPECT_THAT(NextReports(), ElementsAre("inaccessible"));

    // The host's new cluster doesn't know the object. This doesn't mean that the object was deleted, because it belongs
    // to another cluster.
    directory.LeaveCluster(ToUuid(kCluster));
    directory.JoinCluster(ToUuid(kOtherCluster));
    // The object was watched with a zero cluster, but the first event has replaced that with the
    // actual one. The retries therefore wait for this cluster instead of using the host's new one.
    EXPECT_THAT(NextReports(60), IsEmpty());
    directory.JoinCluster(ToUuid(kCluster));
    WriteState(object, 7);
    EXPECT_THAT(NextReports(10), ElementsAre("accessible"));
    // One subscription at the start, one after the cluster is ready again, and one after the host
    // has rejoined it.
    EXPECT_LE(std::ranges::count(CallGate::Calls(), "QUILM_SubscribeForCluster CONFIG_STATUS"), 3)
        << "it must not subscribe while the cluster isn't ready";
}

TEST_F(ObjectStates, DeterminesAccessibilityFromTheDirectoryEntry) {
    constexpr PEXAUUID kOwner = Quilm::Test::kOtherNode;
    struct Case {
        const char* name;
        uint32_t word;
        const char* status;
        PEXAUUID owner = kOwner;
        bool isOwnerHealthy = true;
    };
    uint64_t number = 0;
    // The last two cases differ in the owner alone: a named but unhealthy owner makes the object
    // inaccessible, while a null owner means a transfer, and the state word decides.
    for (const Case& c : {
             Case{"all copies are available", 0x7, "accessible"},
             Case{"enough copies are available", 0x3, "accessible"},
             Case{"too few copies are available", 0x5, "inaccessible"},
             Case{"all paths are down", 0x27, "inaccessible"},
             Case{"the devices are permanently lost", 0x47, "inaccessible"},
             Case{"the owner is dead", 0x7, "inaccessible", kOwner, false},
             Case{"the next owner isn't known yet", 0x7, "accessible", {}, false},
         }) {
        SCOPED_TRACE(c.name);
        // Each case uses a new object, so its status is a first report and can't be hidden by an
        // equal earlier one.
        WriteState(Quilm::Test::Uuid(++number), c.word, c.owner, c.isOwnerHealthy);
        monitor.WatchObject({}, Quilm::Test::Uuid(number));
        EXPECT_THAT(NextReports(), ElementsAre(c.status));
    }
}

TEST_F(ObjectStates, SendsManyChangesInBatches) {
    for (uint64_t i = 1; i <= 650; ++i) {
        WriteState(Quilm::Test::Uuid(i), 7);
        monitor.WatchObject(ToUuid(kCluster), Quilm::Test::Uuid(i));
    }
    EXPECT_THAT(NextReports(), SizeIs(650));
    // The changes are sent in one round: 650 - 300 = 350 remain, then 50, which is the last batch.
    EXPECT_THAT(batchSizes, ElementsAre(300, 300, 50));
    EXPECT_TRUE(std::ranges::is_sorted(uuids));
}

TEST_F(ObjectStates, CallsTheEntryCallbackOnlyForWatchedObjects) {
    std::vector<std::string> calls;
    const auto onStatus = [&](const PEXAUUID& uuid, const PEXAUUID& cluster, bool isSubscribed) {
        EXPECT_EQ(uuid, object);
        // The callback receives the actual cluster, although the object is watched with a zero
        // one.
        EXPECT_EQ(PexaUuidToText(cluster), kCluster);
        calls.emplace_back(isSubscribed ? "changed" : "ended");
    };
    const auto takeCalls = [&] {
        SimulatedClock::Settle();
        return std::exchange(calls, {});
    };
    monitor.WatchObject({}, object);
    // Finishes the first read before the callback is set, so that the single call below comes from
    // setting it.
    SimulatedClock::Settle();
    monitor.SetObjConfigStatusCallback(onStatus);
    EXPECT_THAT(takeCalls(), ElementsAre("changed"));
    PullDisk();
    EXPECT_THAT(takeCalls(), ElementsAre("changed"));
    Quilm::Directory::Get().SetClusterReady(ToUuid(kCluster), false);
    EXPECT_THAT(takeCalls(), ElementsAre("ended"));
    Quilm::Directory::Get().SetClusterReady(ToUuid(kCluster), true);
    // The monitor doesn't notice by itself that the cluster is ready. Its retry timer has to
    // expire first.
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_THAT(takeCalls(), ElementsAre("changed"));
    monitor.UnwatchObject({}, object);
    // The end of the subscription causes a last call, although the object is no longer watched.
    EXPECT_THAT(takeCalls(), ElementsAre("ended"));
    ReturnDisk();
    EXPECT_THAT(takeCalls(), IsEmpty());
}

}  // namespace
