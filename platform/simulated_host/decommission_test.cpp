/*
 * Tests the simulated evacuation from the outside: the tests write a request into the cluster
 * directory, advance a simulated clock, and read the phase and the progress back from the same
 * entry. The steps are only taken while this process owns the world, so KernelDecommission takes
 * ownership in its constructor, while the tests of DecommissionTest choose the moment themselves.
 * CountObjectsHere checks separately whether the data has really moved, because the reported
 * progress runs ahead of it.
 */
#include "platform/simulated_host/decommission.h"

#include <gmock/gmock.h>

#include <boost/json.hpp>
#include <cstring>
#include <filesystem>

#include "platform/directory/decommission_phase.h"
#include "platform/directory/payload_json.h"
#include "platform/directory/quilm.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/files.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using Welmo::CallGate;

constexpr int64_t kSecond = 1'000'000;
// The file that contains the state of the simulated host. Some tests open it a second time or
// prevent it from being replaced.
constexpr const char* kPath = "/etc/orvanta/simulated_host.json";
constexpr int kEnsureAccessibility = 1;
constexpr int kEvacuateAllData = 2;

void Change(const World::Change& change) { World::Get().Apply(change); }
// Advancing by 0 s also has an effect: it lets the steps run that are due without a delay.
void AdvanceClock(int64_t seconds) { Welmo::Test::SimulatedClock::Advance(seconds * kSecond); }

/// Writes this host's NODE_DECOM_STATE entry, as the management daemon does.
void Write(int phase, int jobType = 0, int progress = 0) {
    const std::vector<uint8_t> payload =
        ChangePayload("QuilmDecomStateEntry", {},
                      {{"decomState", phase}, {"decomJobType", jobType}, {"progress", progress}, {"opId", 77}});
    // The payload must follow the header directly in memory. A vector of headers gives both the
    // right alignment, and the last element takes the remainder of the division: a payload as long
    // as one and a half headers needs 1 + 1 + 1 = 3 elements.
    std::vector<QUILMEntryHeader> entry(1 + payload.size() / sizeof(QUILMEntryHeader) + 1);
    // The directory replaces this placeholder with the real uuid of the node when it stores the
    // entry.
    entry[0].uuid = entry[0].owner = kThisHostUuid;
    entry[0].typeByte = QUILM_TYPE_NODE_DECOM_STATE;
    entry[0].payloadLength = static_cast<uint32_t>(payload.size());
    std::memcpy(&entry[1], payload.data(), payload.size());
    ASSERT_EQ(QUILM_UpdateEntry(entry.data(), nullptr, nullptr), KELM_OK);
}

// The result is empty if there is no entry, and Describe relies on this to tell a missing entry
// from one in phase 0.
boost::json::object Read() {
    QuilmQuery query{};
    query.uuid = query.owner = kThisHostUuid;
    query.type = QUILM_TYPE_NODE_DECOM_STATE;
    Quilm::Entry found;
    if (Quilm::Directory::Get().Find(query, false, nullptr, found) != KELM_OK) return {};
    return PayloadToJson("QuilmDecomStateEntry", found.payload);
}
// The field must exist, because `at` throws otherwise.
int64_t Number(const char* field) { return boost::json::value_to<int64_t>(Read().at(field)); }
/// Returns the phase and the progress from the directory entry, for example "3: 40%, 4 of 10 objects, 6144 of 10240 MB
/// left". After a failure, returns the phase and the status, for example "5: 23".
std::string Describe() {
    if (Read().empty()) return "";
    const std::string phase = std::to_string(Number("decomState")) + ": ";
    // Status codes count up from 0xbad0000, so 0xbad0017 is shown as 23.
    if (Number("decomState") == DECOM_FAILED) return phase + std::to_string(Number("errorCode") - 0xbad0000);
    return phase + std::to_string(Number("progress")) + "%, " + std::to_string(Number("numObjectsEvacuated")) + " of " +
           std::to_string(Number("totalObjectstoEvacuate")) + " objects, " +
           std::to_string(Number("bytesToSyncRemaining") >> 20) + " of " +
           std::to_string(Number("totalBytesToSync") >> 20) + " MB left";
}

/// Puts this host into a cluster with two other nodes. The host has copies of ten objects. Two of these objects have no
/// other copy. Evacuating the host takes 100 s.
void MakeCluster(Host& state) {
    const std::string cluster = "0c000000-0000-0000-0000-000000000001";
    JoinCluster(state, cluster, DATA_NODE, "", 1);
    for (const char* name : {"b", "d"}) AddNode(state, cluster, {.name = name, .disks = 2, .gb = 1000});
    FormatGroup(state, "naa.ssd0", {"naa.cap0"});
    const std::string b = ListDisks(GetNeighbor(state, "b"))[1].storageUuid;
    // Objects 0 and 1 only have the copy on this host. The other eight also have one on node b, so
    // ensuring accessibility has to move 2 objects, and evacuating all data has to move 10.
    for (int i = 0; i < 10; ++i) {
        Object& object = state.objects.emplace_back(Object{.uuid = MakeUuid("object " + std::to_string(i))});
        object.copies.push_back({FindDisk(state, "naa.cap0")->storageUuid});
        if (i >= 2) object.copies.push_back({b});
    }
    state.evacuationSeconds = 100;
}

class DecommissionTest : public testing::Test {
protected:
    // The root folder and the clock are members, so they already exist when this body starts the
    // application, which then uses the scratch files and the simulated time.
    DecommissionTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Quilm::Test::OpenClient();
    }

    // Plans a full evacuation without performing it, and counts what it would move. The count is
    // only meaningful while such a plan isn't refused.
    static size_t CountObjectsHere() {
        const World::Snapshot state = World::Get().Read();
        return PlanEvacuation(*state, ListOwnDisks(*state), EvacuationMode::EvacuateAllData).moved.size();
    }

    const Welmo::Test::RootFolder _root;
    const Welmo::Test::SimulatedClock _clock;
};

class KernelDecommission : public DecommissionTest {
protected:
    KernelDecommission() {
        // Without ownership, no steps are taken, and the requests in these tests would stay as
        // they are.
        World::Get().Own();
        Change(MakeCluster);
    }
};

TEST_F(KernelDecommission, ReportsProgressUntilAllDataIsEvacuated) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(0);
    EXPECT_EQ(Describe(), "3: 0%, 0 of 10 objects, 10240 of 10240 MB left");
    // The steps at 10, 20, 30 and 40 s have run, and the next one is due at 50 s.
    AdvanceClock(49);
    EXPECT_EQ(Describe(), "3: 40%, 4 of 10 objects, 6144 of 10240 MB left");
    AdvanceClock(50);
    EXPECT_EQ(Describe(), "3: 90%, 9 of 10 objects, 1024 of 10240 MB left");
    // At 90 percent, all ten objects are still here, because the data moves in the last step.
    EXPECT_EQ(CountObjectsHere(), 10U);
    AdvanceClock(1);
    EXPECT_EQ(Describe(), "6: 100%, 10 of 10 objects, 0 of 10240 MB left");
    EXPECT_EQ(CountObjectsHere(), 0U);
    EXPECT_EQ(Number("majorVersion"), 1);
    // The steps must keep the fields that they don't change, such as the operation id from the
    // request.
    EXPECT_EQ(Number("opId"), 77);
}

TEST_F(KernelDecommission, CompletesOrFailsDependingOnModeAndCluster) {
    struct Case {
        const char* name;
        int jobType;
        World::Change change;
        int64_t seconds;
        const char* end;
        size_t objectsHere;
    };
    for (const Case& c : {
             Case{"no action keeps the data", 0, [](Host& state) { state.missingGb = 5; }, 0,
                  "6: 100%, 0 of 0 objects, 0 of 0 MB left", 10},
             Case{"ensure accessibility moves only data without another copy", kEnsureAccessibility, [](Host&) {}, 100,
                  "6: 100%, 2 of 2 objects, 0 of 2048 MB left", 8},
             Case{"not enough space", kEvacuateAllData, [](Host& state) { state.missingGb = 5; }, 0, "5: 23", 10},
             Case{"an object is inaccessible", kEnsureAccessibility,
                  [](Host& state) { state.objects[0].copies[0].bytesToSync = 1; }, 0, "5: 23", 10},
             Case{"unknown job type", 3, [](Host&) {}, 0, "5: 7", 10},
             Case{"evacuation takes no time", kEvacuateAllData, [](Host& state) { state.evacuationSeconds = 0; }, 0,
                  "6: 100%, 10 of 10 objects, 0 of 10240 MB left", 0},
         }) {
        SCOPED_TRACE(c.name);
        const Host before = *World::Get().Read();
        Change(c.change);
        Write(DECOM_REQUESTED, c.jobType);
        // Stop one second before the end to show that the result doesn't appear too early. In
        // cases that take 0 s, the clock stands still, so that the first step is still pending.
        if (c.seconds > 0) AdvanceClock(c.seconds - 1);
        EXPECT_NE(Describe(), c.end);
        AdvanceClock(c.seconds > 0 ? 1 : 0);
        EXPECT_EQ(Describe(), c.end);
        // Remove the obstacles of the case first, because they would also affect the plan that
        // CountObjectsHere makes.
        Change([&](Host& state) { state.missingGb = 0, state.objects[0].copies[0].bytesToSync = 0; });
        EXPECT_EQ(CountObjectsHere(), c.objectsHere);
        // This also removes the directory entry, because the copy was made before the request was
        // written.
        Change([&](Host& state) { state = before; });
    }
}

TEST_F(KernelDecommission, StopsWhenCanceledOrWhenTheEntryIsReplaced) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(45);
    Write(DECOM_CANCEL_REQUESTED, kEvacuateAllData);
    // The cancellation takes effect at once, without waiting for the step that was due at 50 s.
    AdvanceClock(0);
    EXPECT_EQ(Number("decomState"), DECOM_CLEANING_UP);
    AdvanceClock(1);
    EXPECT_EQ(Describe(), "5: 224");

    for (const int phase : {DECOM_NONE, DECOM_DONE}) {
        Write(DECOM_REQUESTED, kEvacuateAllData);
        AdvanceClock(45);
        Write(phase);
        // Each written entry gets a new number. If the number is still the same after 1000 s, no
        // step has touched the entry.
        const int64_t revision = World::Get().Read()->entries.back().number;
        AdvanceClock(1000);
        EXPECT_EQ(World::Get().Read()->entries.back().number, revision);
    }
    Write(DECOM_NONE);
    EXPECT_EQ(CountObjectsHere(), 10U);
}

TEST_F(KernelDecommission, FailsIfTheOtherNodesLeaveTheCluster) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(45);
    Change([](Host& state) { RemoveNode(state, "b"), RemoveNode(state, "d"); });
    // The step at 50 s plans again and finds that there is no other node left to take the data.
    AdvanceClock(5);
    EXPECT_EQ(Describe(), "5: 23");
    EvacuationPlan refused;
    EXPECT_TRUE(ReadAuditReport(Read().at("auditReport").as_string().c_str(), refused));
    EXPECT_EQ(refused.missingHosts, 1U);
}

TEST_F(KernelDecommission, CanBeHeldOrFailedByTests) {
    CallGate::Hold("Actor", "NODE_DECOM_STATE");
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(1000);
    // The gate holds back the first step, so the request stays untouched however much time passes.
    EXPECT_EQ(Number("decomState"), DECOM_REQUESTED);
    Write(DECOM_CANCEL_REQUESTED, kEvacuateAllData);
    AdvanceClock(1000);
    CallGate::Release("Actor", "NODE_DECOM_STATE");
    // After the release, the step follows the entry as it is now, so it handles the cancellation
    // and not the request that was held first.
    AdvanceClock(0);
    EXPECT_EQ(Number("decomState"), DECOM_CLEANING_UP);
    AdvanceClock(1);

    // Three steps still pass, at 0, 10 and 20 s, which brings the progress to 20. The fourth, at
    // 30 s, fails with the given status.
    CallGate::Fail("Actor", "NODE_DECOM_STATE", KELM_NO_MEMORY, 3);
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(29);
    EXPECT_EQ(Number("progress"), 20);
    AdvanceClock(1);
    EXPECT_EQ(Describe(), "5: 20");
}

TEST_F(KernelDecommission, RepeatsStepsWhoseResultCannotBeSaved) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(95);
    // A folder with the name of the new state file prevents the state from being saved.
    const std::filesystem::path obstacle = Welmo::System::RealPath(std::string(kPath) + ".new");
    std::filesystem::create_directories(obstacle);
    // The last step is due after 5 of these 30 s. Since its result cannot be saved, neither the
    // progress nor the move of the data may become visible.
    AdvanceClock(30);
    EXPECT_EQ(Number("progress"), 90);
    EXPECT_EQ(CountObjectsHere(), 10U);
    std::filesystem::remove(obstacle);
    AdvanceClock(1);
    EXPECT_EQ(Number("decomState"), DECOM_DONE);
    EXPECT_EQ(CountObjectsHere(), 0U);
}

TEST_F(KernelDecommission, PausesWhileTheHostIsAWitnessOrInNoCluster) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    AdvanceClock(15);
    const std::string cluster = World::Get().Read()->clusters[0].uuid;
    Change([&](Host& state) { LeaveCluster(state, cluster); });
    AdvanceClock(100);
    Change([&](Host& state) { JoinCluster(state, cluster, WITNESS, "", 1); });
    AdvanceClock(100);
    // Neither 100 s outside the cluster nor 100 s as a witness count. The progress is still that
    // of the step at 10 s, and the evacuation continues from there.
    EXPECT_EQ(Number("progress"), 10);
    Change([&](Host& state) { LeaveCluster(state, cluster), JoinCluster(state, cluster, DATA_NODE, "", 1); });
    AdvanceClock(100);
    EXPECT_EQ(Number("decomState"), DECOM_DONE);
}

TEST_F(DecommissionTest, ResumesAfterItsOwnerWasKilled) {
    World::Get().Apply(MakeCluster);
    Write(DECOM_MOVING_DATA, kEvacuateAllData, 40);
    // The world has no owner yet, so the entry stays at 40 percent.
    AdvanceClock(1000);
    EXPECT_EQ(Number("progress"), 40);
    World::Get().Own();
    // The delay starts anew with the new owner. Five steps, at 10 to 50 s, lead from 40 to 90
    // percent, and the sixth completes the evacuation at 60 s.
    AdvanceClock(59);
    EXPECT_EQ(Number("progress"), 90);
    AdvanceClock(1);
    EXPECT_EQ(Number("decomState"), DECOM_DONE);
}

TEST_F(DecommissionTest, DoesNothingAfterAReboot) {
    World::Get().Apply(MakeCluster);
    Write(DECOM_MOVING_DATA, kEvacuateAllData, 40);
    {
        // A second instance on the same file marks the host as rebooting. It is gone again before
        // this process takes ownership and finds the mark.
        World other(kPath);
        other.Apply([](Host& state) { state.rebooting = true; });
    }
    World::Get().Own();
    AdvanceClock(1000);
    // The reboot has removed the entry, so there is nothing left to resume.
    EXPECT_EQ(Describe(), "");
    EXPECT_THAT(CallGate::Calls(), testing::Not(testing::Contains("Actor NODE_DECOM_STATE")));
}

}  // namespace
}  // namespace SimulatedHost
