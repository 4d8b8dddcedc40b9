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

constexpr std::int64_t kSecond = 1'000'000;
constexpr const char* kNotice = "vm.objectMonitor.objStatusChanged";
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";
const std::string kObject = "0e000000-0000-0000-0000-000000000001";

PEXAUUID ToUuid(const std::string& text) {
    PEXAUUID uuid{};
    EXPECT_TRUE(PexaUuidFromText(text, uuid)) << text;
    return uuid;
}

/// An object whose only copy lies on this host's h1, in a cluster with the node b.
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
            sizes.push_back(changes.size());
            for (const Ardel::KeyAnyValue* change : changes) {
                const auto& bits = dynamic_cast<const Ardel::Array<bool>&>(*change->value);
                EXPECT_EQ(bits.size(), 2U);
                told.push_back(bits[0] ? "accessible" : bits[1] ? "gone" : "inaccessible");
                EXPECT_FALSE(bits[0] && bits[1]);
                uuids.push_back(ToUuid(change->key));
            }
        });
    }
    ~ObjectStates() override { CallGate::Reset(); }

    /// What the host agent has heard so many seconds later.
    std::vector<std::string> Told(int seconds = 5) {
        SimulatedClock::Advance(seconds * kSecond);
        return std::exchange(told, {});
    }
    static void PullDisk() {
        ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h1"); });
    }
    static void ReturnDisk() {
        ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h1"), SimulatedHost::MountDisks(state); });
    }
    /// An object's entry, as any node writes it.
    static void WriteState(const PEXAUUID& object, uint32_t word, const PEXAUUID& owner = Quilm::Test::kOtherNode,
                           bool isHealthy = true) {
        PexaConfigurationPolicyState state{};
        state.state = word;
        state.statePresent = 1;
        QUILMEntryHeader header = Quilm::Test::Header(QUILM_TYPE_CONFIG_STATUS, object, owner);
        if (!isHealthy) header.flags = 0;
        Quilm::Directory::Get().WriteEntry(ToUuid(kCluster), header, MakePayload(state));
    }

    PexaObjectStateMonitor& monitor = *PexaObjectStateMonitor::GetInstance();
    const PEXAUUID object = ToUuid(kObject);
    std::vector<std::string> told;
    std::vector<PEXAUUID> uuids;
    std::vector<size_t> sizes;
};

TEST_F(ObjectStates, TheHostAgentHearsWhatBecomesOfAWatchedObject) {
    constexpr const char* kInit = "vm.objectMonitor.init";
    CallGate::Fail("HostAgent.UpdatePexaProperty", kInit, [] { throw Welmo::ConnectionException("gone"); }, 0, 2);
    monitor.Init();
    monitor.WatchObject({}, object);
    EXPECT_THAT(Told(4), IsEmpty());
    EXPECT_THAT(Told(1), ElementsAre("accessible"));
    EXPECT_FALSE(agent->State().updates.contains(kInit));
    EXPECT_THAT(Told(), ElementsAre("accessible")) << "again, after this";
    EXPECT_TRUE(agent->State().updates.contains(kInit));
    const auto& last = dynamic_cast<const Ardel::DataArray<Ardel::KeyAnyValue>&>(*agent->State().updates[kNotice]);
    ASSERT_THAT(last, SizeIs(1));
    EXPECT_EQ(last[0]->key, kObject);

    PullDisk();
    EXPECT_THAT(Told(), ElementsAre("inaccessible"));
    ReturnDisk();
    EXPECT_THAT(Told(), ElementsAre("accessible"));
    ChangeHost([](Host& state) {
        SimulatedHost::MoveObject(state, SimulatedHost::GetObject(state, kObject), "b");
        state.moveSeconds = 12;
    });
    EXPECT_THAT(Told(60), IsEmpty());
    EXPECT_EQ(SimulatedHost::World::Get().Read()->objects[0].nextOwner, "") << "it hasn't moved";
    monitor.WatchObject({}, object);
    EXPECT_THAT(Told(), ElementsAre("accessible")) << "who watches again wants to know";

    ChangeHost([](Host& state) { SimulatedHost::RemoveObject(state, kObject); });
    EXPECT_THAT(Told(), ElementsAre("gone"));
    monitor.UnwatchObject({}, object);
    ChangeHost([](Host& state) { SimulatedHost::AddObject(state, {.uuid = kObject}, "h1"); });
    EXPECT_THAT(Told(60), IsEmpty());
}

TEST_F(ObjectStates, AnObjectThatGoesWhileItMovesIsGone) {
    monitor.WatchObject({}, object);
    Told();
    ChangeHost([](Host& state) {
        state.moveSeconds = 1000;
        SimulatedHost::MoveObject(state, SimulatedHost::GetObject(state, kObject), "b");
    });
    EXPECT_THAT(Told(60), IsEmpty());
    ChangeHost([](Host& state) { SimulatedHost::RemoveObject(state, kObject); });
    EXPECT_THAT(Told(10), ElementsAre("gone"));
}

TEST_F(ObjectStates, WhatFailsComesAgain) {
    CallGate::Fail("QUILM_SubscribeForCluster", "CONFIG_STATUS", KELM_NO_MEMORY);
    monitor.WatchObject({}, object);
    EXPECT_THAT(Told(10), ElementsAre("accessible"));

    // The last state holds while nobody can tell.
    PullDisk();
    ReturnDisk();
    CallGate::Fail("QUILM_FindFullEntryByQuery", "CONFIG_STATUS", KELM_TIMEOUT, 0, 3);
    EXPECT_THAT(Told(60), IsEmpty());
    CallGate::Fail("QUILM_FindFullEntryByQuery", "CONFIG_STATUS", KELM_TIMEOUT);
    PullDisk();
    EXPECT_THAT(Told(9), IsEmpty());
    EXPECT_THAT(Told(1), ElementsAre("inaccessible"));

    const auto refuse = [](int times) {
        CallGate::Fail(
            "HostAgent.UpdatePexaProperty", kNotice, [] { throw Welmo::ConnectionException("gone"); }, 0, times);
    };
    refuse(1);
    ReturnDisk();
    EXPECT_THAT(Told(9), IsEmpty());
    EXPECT_THAT(Told(1), ElementsAre("accessible"));
    refuse(2);
    PullDisk();
    EXPECT_THAT(Told(6), IsEmpty());
    ReturnDisk();
    EXPECT_THAT(Told(60), ElementsAre("accessible")) << "the refused state is an old one";
}

TEST_F(ObjectStates, ARefusedStateNeverFollowsANewerOne) {
    constexpr uint64_t kMoreThanAPortion = 301;
    for (uint64_t i = 1; i <= kMoreThanAPortion; ++i) {
        WriteState(Quilm::Test::Uuid(i), 7);
        monitor.WatchObject({}, Quilm::Test::Uuid(i));
    }
    CallGate::Fail("HostAgent.UpdatePexaProperty", kNotice, [] { throw Welmo::ConnectionException("gone"); });
    CallGate::Hold("HostAgent.UpdatePexaProperty", kNotice);
    EXPECT_THAT(Told(), IsEmpty());
    const PEXAUUID changed = Quilm::Test::Uuid(1);  // it is in the portion that is being refused
    WriteState(changed, 0x20);
    SimulatedClock::Settle();
    CallGate::Release("HostAgent.UpdatePexaProperty", kNotice);
    const std::vector<std::string> all = Told(60);
    const auto last = std::ranges::find(uuids.rbegin(), uuids.rend(), changed);
    ASSERT_NE(last, uuids.rend());
    EXPECT_EQ(all.at(all.size() - 1 - static_cast<size_t>(last - uuids.rbegin())), "inaccessible");
    EXPECT_EQ(std::set<PEXAUUID>(uuids.begin(), uuids.end()).size(), kMoreThanAPortion);
}

TEST_F(ObjectStates, TwoWhoBeginToFollowAnObjectDontEndIt) {
    // While one thread subscribes, a timer that another object's failure has set finds that this one isn't followed.
    CallGate::Fail("QUILM_SubscribeForCluster", "CONFIG_STATUS", KELM_NO_MEMORY);
    monitor.WatchObject({}, Quilm::Test::Uuid(1));
    monitor.UnwatchObject({}, Quilm::Test::Uuid(1));
    CallGate::Hold("QUILM_SubscribeForCluster", "CONFIG_STATUS");
    const Welmo::System::Thread watching("watching", [&] { monitor.WatchObject({}, object); });
    EXPECT_THAT(Told(), IsEmpty());
    CallGate::Release("QUILM_SubscribeForCluster", "CONFIG_STATUS");
    Told(60);
    PullDisk();
    EXPECT_THAT(Told(), ElementsAre("inaccessible"));
}

TEST_F(ObjectStates, ALateEndInAnotherClusterSaysNothingOfAnObject) {
    Quilm::Directory::Get().JoinCluster(ToUuid(kOther));
    // Before this watch is through, somebody names the right cluster instead.
    CallGate::Fail("QUILM_SubscribeForCluster", "CONFIG_STATUS", [&] {
        monitor.UnwatchObject(ToUuid(kOther), object);
        monitor.WatchObject(ToUuid(kCluster), object);
    });
    monitor.WatchObject(ToUuid(kOther), object);
    EXPECT_THAT(Told(60), ElementsAre("accessible"));
}

TEST_F(ObjectStates, AnObjectIsFollowedAgainWhenItsClusterIsBack) {
    Quilm::Directory& directory = Quilm::Directory::Get();
    monitor.WatchObject({}, object);
    Told();
    directory.SetClusterReady(ToUuid(kCluster), false);
    EXPECT_THAT(Told(60), IsEmpty());
    directory.SetClusterReady(ToUuid(kCluster), true);
    EXPECT_THAT(Told(10), ElementsAre("accessible"));
    PullDisk();
    EXPECT_THAT(Told(), ElementsAre("inaccessible"));

    // It belongs to its cluster, and isn't gone because another one doesn't know it.
    directory.LeaveCluster(ToUuid(kCluster));
    directory.JoinCluster(ToUuid(kOther));
    EXPECT_THAT(Told(60), IsEmpty());
    directory.JoinCluster(ToUuid(kCluster));
    WriteState(object, 7);
    EXPECT_THAT(Told(10), ElementsAre("accessible"));
    EXPECT_LE(std::ranges::count(CallGate::Calls(), "QUILM_SubscribeForCluster CONFIG_STATUS"), 3)
        << "it tries clusters that aren't ready";
}

TEST_F(ObjectStates, ItsEntrySaysWhetherAnObjectCanBeReached) {
    constexpr PEXAUUID kOwner = Quilm::Test::kOtherNode;
    struct Case {
        const char* name;
        uint32_t word;
        const char* status;
        PEXAUUID owner = kOwner;
        bool isOwnerHealthy = true;
    };
    uint64_t number = 0;
    for (const Case& c : {
             Case{"all copies serve", 0x7, "accessible"},
             Case{"some do", 0x3, "accessible"},
             Case{"too few do", 0x5, "inaccessible"},
             Case{"all paths are down", 0x27, "inaccessible"},
             Case{"the devices are lost", 0x47, "inaccessible"},
             Case{"the owner is dead", 0x7, "inaccessible", kOwner, false},
             Case{"the next owner isn't known yet", 0x7, "accessible", {}, false},
         }) {
        SCOPED_TRACE(c.name);
        WriteState(Quilm::Test::Uuid(++number), c.word, c.owner, c.isOwnerHealthy);
        monitor.WatchObject({}, Quilm::Test::Uuid(number));
        EXPECT_THAT(Told(), ElementsAre(c.status));
    }
}

TEST_F(ObjectStates, ManyChangesGoOutInPortions) {
    for (uint64_t i = 1; i <= 650; ++i) {
        WriteState(Quilm::Test::Uuid(i), 7);
        monitor.WatchObject(ToUuid(kCluster), Quilm::Test::Uuid(i));
    }
    EXPECT_THAT(Told(), SizeIs(650));
    EXPECT_THAT(sizes, ElementsAre(300, 300, 50));
    EXPECT_TRUE(std::ranges::is_sorted(uuids));
}

TEST_F(ObjectStates, FollowersHearOfWatchedObjectsOnly) {
    std::vector<std::string> heard;
    const auto hear = [&](const PEXAUUID& uuid, const PEXAUUID& cluster, bool isFollowed) {
        EXPECT_EQ(uuid, object);
        EXPECT_EQ(PexaUuidToText(cluster), kCluster);
        heard.emplace_back(isFollowed ? "changed" : "ended");
    };
    const auto getHeard = [&] {
        SimulatedClock::Settle();
        return std::exchange(heard, {});
    };
    monitor.WatchObject({}, object);
    SimulatedClock::Settle();
    monitor.SetObjConfigStatusCallback(hear);
    EXPECT_THAT(getHeard(), ElementsAre("changed"));
    PullDisk();
    EXPECT_THAT(getHeard(), ElementsAre("changed"));
    Quilm::Directory::Get().SetClusterReady(ToUuid(kCluster), false);
    EXPECT_THAT(getHeard(), ElementsAre("ended"));
    Quilm::Directory::Get().SetClusterReady(ToUuid(kCluster), true);
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_THAT(getHeard(), ElementsAre("changed"));
    monitor.UnwatchObject({}, object);
    EXPECT_THAT(getHeard(), ElementsAre("ended"));
    ReturnDisk();
    EXPECT_THAT(getHeard(), IsEmpty());
}

}  // namespace
