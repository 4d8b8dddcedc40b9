/*
 * Tests the evacuation through the public call that removes a capacity disk, on a simulated clock.
 * The fixture builds a small cluster, schedules work at chosen seconds with At(), and then
 * Remove() or FailToRemove() blocks while the evacuation advances the clock and the scheduled work
 * observes or disturbs it. Expected times follow from the steps every 10 s, the check after each
 * second of waiting, and the cleanup of 2 s. Directory entries are compared in the short text form
 * of Describe().
 */
#include "platform/simulated_host/kernel/data_move.h"

#include <gmock/gmock.h>

#include <boost/json.hpp>
#include <filesystem>
#include <functional>
#include <list>

#include "platform/directory/decommission_phase.h"
#include "platform/directory/payload_json.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/entries.h"

namespace KelmCtl::Pexa {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;

constexpr int64_t kSecond = 1'000'000;
constexpr const char* kActor = "Actor";

/// Tests with a host that has one disk group: cache disk naa.ssd0, capacity disks naa.cap0 and naa.cap1. The hosts b
/// and d are in the same cluster. Four objects of 1 GiB have data on naa.cap0, and one of them has no copy elsewhere.
/// Evacuating that disk takes 100 s. Canceling the evacuation takes 2 s.
class DataMoveTest : public testing::Test {
protected:
    DataMoveTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Change([](Host& state) {
            const std::string cluster = "0c000000-0000-0000-0000-000000000001";
            SimulatedHost::JoinCluster(state, cluster, SimulatedHost::DATA_NODE, "", 1);
            for (const char* name : {"b", "d"}) AddNode(state, cluster, {.name = name, .disks = 2, .gb = 1000});
            SimulatedHost::FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
            const std::string b = ListDisks(SimulatedHost::GetNeighbor(state, "b"))[1].storageUuid;
            for (int i = 0; i < 4; ++i) {
                SimulatedHost::Object& object = state.objects.emplace_back();
                object.uuid = SimulatedHost::MakeUuid("object " + std::to_string(i));
                object.copies.push_back({SimulatedHost::FindDisk(state, "naa.cap0")->storageUuid});
                // Object 0 gets no second copy, which makes it the one object that would be lost
                // with the disk.
                if (i > 0) object.copies.push_back({b});
            }
            state.evacuationSeconds = 100;
            state.cleanupSeconds = 2;
        });
        disk = SimulatedHost::FindDisk(*World::Get().Read(), "naa.cap0")->storageUuid;
    }
    // The gate's holds and planned failures aren't part of the fixture, so they would otherwise
    // carry over into the next test.
    ~DataMoveTest() override { CallGate::Reset(); }

    static void Change(const World::Change& change) { World::Get().Apply(change); }
    // Runs the work this many seconds from now, not from the start of the test, so a loop can use
    // the same times for each case. The work runs while the evacuation waits, so variables it
    // captures by reference must outlive the call that removes the disk.
    void At(double second, std::function<void()> work) {
        // The timer keeps its own copy of the work. A std::list never moves its elements, so the
        // reference to the new item stays valid when more timers are added.
        Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
            [work = std::move(work)](auto*) { work(); }, static_cast<int64_t>(second * kSecond), timers.emplace_back());
    }
    /// Writes this phase into the disk's directory entry, as the management daemon does.
    void Write(uint32_t phase) const {
        Change([&](Host& state) {
            SimulatedHost::WriteOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, disk,
                                         ChangePayload("QuilmDecomStateEntry", {}, {{"decomState", phase}}));
        });
    }
    /// Describes the disk's directory entry: its phase and the progress, such as "3: 40%, 1 of 4 objects, 2457 of 4096
    /// MB left", or the error code after a failure, such as "5: 23". Returns an empty text if there is no entry.
    std::string Describe() const {
        const World::Snapshot state = World::Get().Read();
        const auto* entry = SimulatedHost::FindOwnEntry(*state, QUILM_TYPE_DISK_DECOM_STATE, disk);
        if (entry == nullptr) return "";
        const auto record = PayloadToJson("QuilmDecomStateEntry", SimulatedHost::GetPayload(*entry));
        const auto number = [&](const char* field) { return boost::json::value_to<int64_t>(record.at(field)); };
        const std::string phase = std::to_string(number("decomState")) + ": ";
        // Failure codes share the base 0xbad0000, so 0xbad0017 is shown as 23.
        if (number("decomState") == DECOM_FAILED) return phase + std::to_string(number("errorCode") - 0xbad0000);
        // The shift by 20 bits turns bytes into whole megabytes and drops the rest: at 40 %, 60 %
        // of 4096 MB are left, which is 2457.6 and shown as 2457.
        return phase + std::to_string(number("progress")) + "%, " + std::to_string(number("numObjectsEvacuated")) +
               " of " + std::to_string(number("totalObjectstoEvacuate")) + " objects, " +
               std::to_string(number("bytesToSyncRemaining") >> 20) + " of " +
               std::to_string(number("totalBytesToSync") >> 20) + " MB left";
    }
    static size_t CountObjectsOn(const std::string& uuid) {
        const World::Snapshot state = World::Get().Read();
        // Counts an object once, however many of its copies are on the disk.
        return static_cast<size_t>(std::ranges::count_if(state->objects, [&](const SimulatedHost::Object& object) {
            return std::ranges::find(object.copies, uuid, &SimulatedHost::Copy::disk) != object.copies.end();
        }));
    }
    void Remove(const char* mode = "EvacuateAllData") const {
        info->GetInfoDisk().RemoveCapacityDisk("naa.cap0", mode, "User", {0, progress});
    }
    /// Expects that removing the disk fails and changes nothing but the disk's directory entry. Returns how many
    /// seconds that takes.
    int64_t FailToRemove() const {
        // A full copy of the state, so that it can be compared after the call has changed the
        // host's entries.
        const Host before = *World::Get().Read();
        const int64_t start = Welmo::Clock::MonotonicMicros();
        EXPECT_THROW(Remove(), PexaCtlException);
        const World::Snapshot after = World::Get().Read();
        EXPECT_EQ(after->disks, before.disks);
        EXPECT_EQ(after->groups, before.groups);
        EXPECT_EQ(after->objects, before.objects);
        // Time is read from the runtime's clock and cut to whole seconds.
        return (Welmo::Clock::MonotonicMicros() - start) / kSecond;
    }

    // Members are built in this order before the constructor's body runs, and destroyed in
    // reverse. The timers therefore go first, while the clock and the root folder still exist.
    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
    const HostCtl::Pexa::EqualSequentialProgress progress{"task", 1};
    const Welmo::Ref<PexaInfo> info = PexaPluginImpl().GetPexaInfo();
    std::string disk;
    std::list<Welmo::Ref<Welmo::System::ScheduledItem>> timers;
};

TEST_F(DataMoveTest, PublishesProgressUntilTheDiskIsRemoved) {
    std::vector<std::string> seen;
    // Steps run at 0, 10, ..., 100 s, so the entry seen at 49 s is from the step at 40 s, and the
    // one at 99 s from the step at 90 s. 40 % of 4 objects is 1.6 and counts as 1; 90 % is 3.6 and
    // counts as 3.
    for (const double second : {0.0, 49.0, 99.0}) At(second, [&] { seen.push_back(Describe()); });
    Remove();
    EXPECT_THAT(seen, testing::ElementsAre("3: 0%, 0 of 4 objects, 4096 of 4096 MB left",
                                           "3: 40%, 1 of 4 objects, 2457 of 4096 MB left",
                                           "3: 90%, 3 of 4 objects, 409 of 4096 MB left"));
    // The last step deletes the entry together with the removal of the disk.
    EXPECT_EQ(Describe(), "");
    EXPECT_EQ(CountObjectsOn(disk), 0U);
    EXPECT_FALSE(SimulatedHost::FindDisk(*World::Get().Read(), "naa.cap0")->IsClaimed());
}

TEST_F(DataMoveTest, MovesOnlyDataWithoutOtherCopiesToEnsureAccessibility) {
    Remove("EnsureObjectAccessibility");
    // Of the four objects, only object 0 must move, because the other three also have a copy on
    // host b.
    EXPECT_EQ(CountObjectsOn(disk), 3U) << "objects with other copies may stay on the disk";
}

TEST_F(DataMoveTest, StopsWhenItsDirectoryEntryIsCanceledOrDeleted) {
    struct Case {
        const char* name;
        std::function<void()> stop;
    };
    // Three ways to stop an evacuation that must have the same effect, because anything but the
    // moving phase counts as a cancellation.
    for (const Case& c : {
             Case{"canceled", [&] { Write(DECOM_CANCEL_REQUESTED); }},
             Case{"reset to no evacuation", [&] { Write(DECOM_NONE); }},
             Case{"deleted",
                  [&] { Change([&](Host& state) { DeleteOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, disk); }); }},
         }) {
        SCOPED_TRACE(c.name);
        std::string during;
        At(45.5, c.stop);
        At(47, [&] { during = Describe(); });
        // The request from 45.5 s is noticed by the check at 46 s, and the cleanup takes 2 s more.
        // At 47 s, the entry therefore shows the cleanup phase, 10, even in the case that deleted
        // it.
        EXPECT_EQ(FailToRemove(), 48);
        EXPECT_EQ(during.substr(0, 3), "10:");
        EXPECT_EQ(Describe(), "");
    }
    // Cancel the evacuation when all data has been copied, but before the last step removes the disk.
    At(95, [] { CallGate::Hold(kActor); });
    At(101, [&] { Write(DECOM_CANCEL_REQUESTED); });
    At(500, [&] {
        EXPECT_EQ(Describe().substr(0, 2), "9:") << "the evacuation must not overwrite the cancel request";
        CallGate::Release(kActor);
    });
    // The step is released at 500 s, finds the request and cleans up for 2 s.
    EXPECT_EQ(FailToRemove(), 502);
    // A canceled evacuation must not prevent a later one from succeeding.
    Remove();
    EXPECT_EQ(CountObjectsOn(disk), 0U);
}

TEST_F(DataMoveTest, LeavesADirectoryEntryWithTheErrorAfterAFailure) {
    struct Case {
        const char* name;
        std::function<void()> prepare;
        int64_t seconds;
        const char* entry;
    };
    // The last two values of each case are the seconds until the failure and the entry that
    // remains. The number given to CallGate::Fail() is how many calls pass before one fails: with
    // 3, the steps at 0, 10 and 20 s pass and the one at 30 s fails.
    for (const Case& c : {
             Case{"not enough free space", [] { Change([](Host& state) { state.missingGb = 5; }); }, 0, "5: 23"},
             Case{"free space used up during the evacuation",
                  [&] { At(45, [] { Change([](Host& state) { state.missingGb = 5; }); }); }, 50, "5: 23"},
             Case{"a step fails", [] { CallGate::Fail(kActor, "DISK_DECOM_STATE", KELM_NO_MEMORY, 3); }, 30, "5: 20"},
             Case{"a step throws",
                  [] { CallGate::Fail(kActor, "DISK_DECOM_STATE", [] { throw PexaCtlException("lost"); }, 3); }, 30,
                  "5: 1"},
             Case{"canceling fails",
                  [&] {
                      // The steps at 0, 10 and 20 s and the start of the cleanup at 25 s are the
                      // four calls that pass. The call after the cleanup's 2 s fails, so the entry
                      // stays and contains the error.
                      CallGate::Fail(kActor, "DISK_DECOM_STATE", KELM_NO_MEMORY, 4);
                      At(25, [&] { Write(DECOM_CANCEL_REQUESTED); });
                  },
                  27, "5: 20"},
         }) {
        SCOPED_TRACE(c.name);
        c.prepare();
        EXPECT_EQ(FailToRemove(), c.seconds);
        EXPECT_EQ(Describe(), c.entry);
        // Restores the free space for the next case. The entry with the error stays, so the
        // following evacuation also shows that it can start over an old entry.
        Change([](Host& state) { state.missingGb = 0; });
    }
    Remove();
    EXPECT_EQ(Describe(), "");
}

TEST_F(DataMoveTest, DiscardsTheEvacuationOfAKilledProcess) {
    const std::string left = "/etc/orvanta/left.json";
    // Copies the state file in the middle of the evacuation, which is what a process killed at 45
    // s would leave behind.
    At(45, [&] {
        std::filesystem::copy_file(Welmo::System::RealPath("/etc/orvanta/simulated_host.json"),
                                   Welmo::System::RealPath(left));
    });
    Remove();
    World next(left);
    // Loading the file keeps the unfinished evacuation's entry. It is discarded only when the new
    // process takes ownership with Own().
    EXPECT_EQ(next.Read()->entries.size(), 1U);
    EXPECT_TRUE(next.Own());
    EXPECT_TRUE(next.Read()->entries.empty());
    // The disk still has its storage uuid, so the interrupted evacuation hasn't removed it.
    EXPECT_EQ(SimulatedHost::FindDisk(*next.Read(), "naa.cap0")->storageUuid, disk);
}

}  // namespace
}  // namespace KelmCtl::Pexa
