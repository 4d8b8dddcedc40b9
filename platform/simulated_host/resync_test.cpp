#include "platform/simulated_host/resync.h"

#include <gtest/gtest.h>

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using Welmo::CallGate;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";

void Pass(int64_t seconds) { Welmo::Test::SimulatedClock::Advance(seconds * 1'000'000); }
void Change(const World::Change& change) { World::Get().Apply(change); }

/// This host, a, has the disks naa.cap0 and naa.cap1, b and d have one each. Disks take over 100 bytes a second.
class Resync : public testing::Test {
protected:
    Resync() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Change([](Host& state) {
            state.hostName = "a";
            state.resyncRate = 100;
            state.moveSeconds = 3;
            JoinCluster(state, kCluster, DATA_NODE, "", 1);
            for (const char* name : {"b", "d"}) AddNode(state, kCluster, {.name = name, .disks = 1, .gb = 1000});
            FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
        });
    }

    /// Returns its number, by which the others know it.
    static size_t Add(uint64_t size, const std::string& on) {
        const size_t number = World::Get().Read()->objects.size();
        const std::string uuid = "0100000" + std::to_string(number) + "-0000-0000-0000-000000000001";
        Change([&](Host& state) { AddObject(state, {.uuid = uuid, .size = size}, on); });
        return number;
    }
    static void SetAlive(const char* name, bool alive) {
        Change([&](Host& state) { ChangeNode(state, name, [&](Node& node) { node.alive = alive; }); });
    }
    static void PullAndReturn(const char* disk) {
        Change([&](Host& state) { PullDisk(state, disk); });
        Change([&](Host& state) { ReturnDisk(state, disk), MountDisks(state); });
    }
    static void Move(size_t number, const std::string& to) {
        Change([&](Host& state) { MoveObject(state, state.objects[number], to); });
    }

    /// What the copies of all objects lack: "250 0, 50 0".
    static std::string Left() {
        std::string left;
        for (const auto state = World::Get().Read(); const Object& object : state->objects) {
            if (!left.empty()) left += ",";
            for (const Copy& copy : object.copies) {
                left += (left.empty() ? "" : " ") + std::to_string(copy.bytesToSync);
            }
        }
        return left;
    }
    /// "a", or "a>b" while it moves.
    static std::string Owner(size_t number) {
        const World::Snapshot state = World::Get().Read();
        const auto nameOf = [&](const std::string& uuid) {
            for (const Node& node : GetFirstCluster(*state)->nodes) {
                if (node.uuid == uuid) return Describe(*state, node).name;
            }
            return std::string("?");
        };
        const Object& object = state->objects[number];
        return nameOf(object.owner) + (object.nextOwner.empty() ? "" : ">" + nameOf(object.nextOwner));
    }

    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
};

TEST_F(Resync, EachDiskTakesOverWhatItLacks) {
    World::Get().Own();
    Add(250, "naa.cap0 b");
    Add(50, "naa.cap0 b");
    Add(150, "naa.cap1 b");
    PullAndReturn("naa.ssd0");
    EXPECT_EQ(Left(), "250 0, 50 0, 150 0");
    Pass(1);
    EXPECT_EQ(Left(), "150 0, 50 0, 50 0");
    Pass(1);
    EXPECT_EQ(Left(), "50 0, 50 0, 0 0");
    Pass(1);
    EXPECT_EQ(Left(), "0 0, 0 0, 0 0");
    const uint64_t count = World::Get().Read()->resyncCount;
    Pass(100);
    EXPECT_EQ(World::Get().Read()->resyncCount, count) << "It works without work";

    Change([](Host& state) { state.resyncRate = 0; });
    PullAndReturn("naa.ssd0");
    Pass(0);
    EXPECT_EQ(Left(), "0 0, 0 0, 0 0");
}

TEST_F(Resync, OnlyFromACopyThatServes) {
    World::Get().Own();
    Add(250, "naa.cap0 b");
    PullAndReturn("naa.cap0");
    SetAlive("b", false);
    Pass(10);
    EXPECT_EQ(Left(), "250 0");
    SetAlive("b", true);
    Pass(1);
    EXPECT_EQ(Left(), "150 0");
    const auto setStatus = [](const char* status) {
        Change([&](Host& state) { state.objects[0].copies[0].status = status; });
    };
    for (const char* waiting : {"suspended", "queued"}) {
        setStatus(waiting);
        Pass(10);
        EXPECT_EQ(Left(), "150 0") << waiting;
    }
    setStatus("active");
    Pass(2);
    EXPECT_EQ(Left(), "0 0");
}

TEST_F(Resync, ObjectsGetOtherOwners) {
    World::Get().Own();
    const size_t told = Add(100, "a b");
    const size_t orphan = Add(100, "b d");
    Move(told, "d");
    Pass(2);
    EXPECT_EQ(Owner(told), "a>d");
    SetAlive("b", false);
    Pass(1);
    EXPECT_EQ(Owner(told) + " " + Owner(orphan), "d b>d");
    Pass(2);
    EXPECT_EQ(Owner(orphan), "d");

    // One that is told something else, or whose next owner dies, begins anew.
    Move(told, "a");
    Pass(2);
    SetAlive("b", true);
    Move(told, "b");
    Pass(2);
    EXPECT_EQ(Owner(told), "d>b");
    SetAlive("b", false);
    Pass(10);
    EXPECT_EQ(Owner(told), "d");
}

TEST_F(Resync, AStepThatFailsIsRepeated) {
    World::Get().Own();
    const size_t object = Add(150, "naa.cap0 b");
    CallGate::Fail("Actor", "DOBM_OBJECT", KELM_NO_MEMORY);
    CallGate::Fail("Actor", "DOBM_OWNER_CANDIDATE", KELM_NO_MEMORY);
    PullAndReturn("naa.cap0");
    Move(object, "b");
    Pass(1);
    EXPECT_EQ(Left(), "150 0");
    Pass(2);
    EXPECT_EQ(Left() + " " + Owner(object), "0 0 a>b");
    Pass(1);
    EXPECT_EQ(Owner(object), "b");
}

TEST_F(Resync, GoesOnWhereTheLastOwnerWasKilled) {
    const size_t object = Add(250, "naa.cap0 b");
    PullAndReturn("naa.cap0");
    Move(object, "b");
    Change([](Host& state) { TakeResyncStep(state, "", KELM_OK); });
    Pass(10);
    EXPECT_EQ(Left() + " " + Owner(object), "150 0 a>b");
    World::Get().Own();
    Pass(1);
    EXPECT_EQ(Left(), "50 0");
    Pass(2);
    EXPECT_EQ(Left() + " " + Owner(object), "0 0 b");
}

}  // namespace
}  // namespace SimulatedHost
