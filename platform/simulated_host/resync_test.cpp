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

void AdvanceClock(int64_t seconds) { Welmo::Test::SimulatedClock::Advance(seconds * 1'000'000); }
void Change(const World::Change& change) { World::Get().Apply(change); }

/// Tests with a host called a, which has the disks naa.cap0 and naa.cap1. Its neighbors b and d have one disk each.
/// Every disk receives 100 bytes per second.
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

    /// Adds an object, and returns its index for use with the other functions.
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

    /// Returns how many bytes each copy of each object is missing, for example "250 0, 50 0".
    static std::string BytesLeft() {
        std::string left;
        for (const auto state = World::Get().Read(); const Object& object : state->objects) {
            if (!left.empty()) left += ",";
            for (const Copy& copy : object.copies) {
                left += (left.empty() ? "" : " ") + std::to_string(copy.bytesToSync);
            }
        }
        return left;
    }
    /// Returns the owner of an object, for example "a", or "a>b" while the object moves from a to b.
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

TEST_F(Resync, EachDiskReceivesItsMissingDataAtTheGivenRate) {
    World::Get().Own();
    Add(250, "naa.cap0 b");
    Add(50, "naa.cap0 b");
    Add(150, "naa.cap1 b");
    PullAndReturn("naa.ssd0");
    EXPECT_EQ(BytesLeft(), "250 0, 50 0, 150 0");
    AdvanceClock(1);
    EXPECT_EQ(BytesLeft(), "150 0, 50 0, 50 0");
    AdvanceClock(1);
    EXPECT_EQ(BytesLeft(), "50 0, 50 0, 0 0");
    AdvanceClock(1);
    EXPECT_EQ(BytesLeft(), "0 0, 0 0, 0 0");
    const uint64_t count = World::Get().Read()->resyncCount;
    AdvanceClock(100);
    EXPECT_EQ(World::Get().Read()->resyncCount, count) << "A resync step ran although no data was missing";

    Change([](Host& state) { state.resyncRate = 0; });
    PullAndReturn("naa.ssd0");
    AdvanceClock(0);
    EXPECT_EQ(BytesLeft(), "0 0, 0 0, 0 0");
}

TEST_F(Resync, NeedsACompleteCopyAndActiveStatus) {
    World::Get().Own();
    Add(250, "naa.cap0 b");
    PullAndReturn("naa.cap0");
    SetAlive("b", false);
    AdvanceClock(10);
    EXPECT_EQ(BytesLeft(), "250 0");
    SetAlive("b", true);
    AdvanceClock(1);
    EXPECT_EQ(BytesLeft(), "150 0");
    const auto setStatus = [](const char* status) {
        Change([&](Host& state) { state.objects[0].copies[0].status = status; });
    };
    for (const char* waiting : {"suspended", "queued"}) {
        setStatus(waiting);
        AdvanceClock(10);
        EXPECT_EQ(BytesLeft(), "150 0") << waiting;
    }
    setStatus("active");
    AdvanceClock(2);
    EXPECT_EQ(BytesLeft(), "0 0");
}

TEST_F(Resync, MovesObjectsToNewOwners) {
    World::Get().Own();
    const size_t moving = Add(100, "a b");
    const size_t orphan = Add(100, "b d");
    Move(moving, "d");
    AdvanceClock(2);
    EXPECT_EQ(Owner(moving), "a>d");
    SetAlive("b", false);
    AdvanceClock(1);
    EXPECT_EQ(Owner(moving) + " " + Owner(orphan), "d b>d");
    AdvanceClock(2);
    EXPECT_EQ(Owner(orphan), "d");

    // If another new owner is chosen during a move, the move starts again. If the new owner dies, the move is canceled.
    Move(moving, "a");
    AdvanceClock(2);
    SetAlive("b", true);
    Move(moving, "b");
    AdvanceClock(2);
    EXPECT_EQ(Owner(moving), "d>b");
    SetAlive("b", false);
    AdvanceClock(10);
    EXPECT_EQ(Owner(moving), "d");
}

TEST_F(Resync, RepeatsFailedSteps) {
    World::Get().Own();
    const size_t object = Add(150, "naa.cap0 b");
    CallGate::Fail("Actor", "DOBM_OBJECT", KELM_NO_MEMORY);
    CallGate::Fail("Actor", "DOBM_OWNER_CANDIDATE", KELM_NO_MEMORY);
    PullAndReturn("naa.cap0");
    Move(object, "b");
    AdvanceClock(1);
    EXPECT_EQ(BytesLeft(), "150 0");
    AdvanceClock(2);
    EXPECT_EQ(BytesLeft() + " " + Owner(object), "0 0 a>b");
    AdvanceClock(1);
    EXPECT_EQ(Owner(object), "b");
}

TEST_F(Resync, ResumesAfterItsOwnerWasKilled) {
    const size_t object = Add(250, "naa.cap0 b");
    PullAndReturn("naa.cap0");
    Move(object, "b");
    Change([](Host& state) { TakeResyncStep(state, "", KELM_OK); });
    AdvanceClock(10);
    EXPECT_EQ(BytesLeft() + " " + Owner(object), "150 0 a>b");
    World::Get().Own();
    AdvanceClock(1);
    EXPECT_EQ(BytesLeft(), "50 0");
    AdvanceClock(2);
    EXPECT_EQ(BytesLeft() + " " + Owner(object), "0 0 b");
}

}  // namespace
}  // namespace SimulatedHost
