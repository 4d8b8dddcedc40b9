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
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using Welmo::CallGate;

constexpr int64_t kSecond = 1'000'000;
constexpr const char* kPath = "/etc/orvanta/simulated_host.json";
constexpr int kEnsureAccessibility = 1;
constexpr int kEvacuateAllData = 2;

void Change(const World::Change& change) { World::Get().Apply(change); }
void Pass(int64_t seconds) { Welmo::Test::SimulatedClock::Advance(seconds * kSecond); }

/// As the management daemon writes it.
void Write(int phase, int jobType = 0, int progress = 0) {
    const std::vector<uint8_t> payload =
        ChangePayload("QuilmDecomStateEntry", {},
                      {{"decomState", phase}, {"decomJobType", jobType}, {"progress", progress}, {"opId", 77}});
    std::vector<QUILMEntryHeader> entry(1 + payload.size() / sizeof(QUILMEntryHeader) + 1);
    entry[0].uuid = entry[0].owner = kThisHostUuid;
    entry[0].typeByte = QUILM_TYPE_NODE_DECOM_STATE;
    entry[0].payloadLength = static_cast<uint32_t>(payload.size());
    std::memcpy(&entry[1], payload.data(), payload.size());
    ASSERT_EQ(QUILM_UpdateEntry(entry.data(), nullptr, nullptr), KELM_OK);
}

boost::json::object Read() {
    QuilmQuery query{};
    query.uuid = query.owner = kThisHostUuid;
    query.type = QUILM_TYPE_NODE_DECOM_STATE;
    Quilm::Entry found;
    if (Quilm::Directory::Get().Find(query, false, nullptr, found) != KELM_OK) return {};
    return PayloadToJson("QuilmDecomStateEntry", found.payload);
}
int64_t Number(const char* field) { return boost::json::value_to<int64_t>(Read().at(field)); }
/// "3: 40%, 4 of 10 objects, 6144 of 10240 MB left"; for a failure its status instead.
std::string Describe() {
    if (Read().empty()) return "";
    const std::string phase = std::to_string(Number("decomState")) + ": ";
    if (Number("decomState") == DECOM_FAILED) return phase + std::to_string(Number("errorCode") - 0xbad0000);
    return phase + std::to_string(Number("progress")) + "%, " + std::to_string(Number("numObjectsEvacuated")) + " of " +
           std::to_string(Number("totalObjectstoEvacuate")) + " objects, " +
           std::to_string(Number("bytesToSyncRemaining") >> 20) + " of " +
           std::to_string(Number("totalBytesToSync") >> 20) + " MB left";
}

/// This host has data of ten objects, and two of them are nowhere else. Moving it off takes 100 s.
void MakeCluster(Host& state) {
    const std::string cluster = "0c000000-0000-0000-0000-000000000001";
    JoinCluster(state, cluster, DATA_NODE, "", 1);
    for (const char* name : {"b", "d"}) AddNode(state, cluster, {.name = name, .disks = 2, .gb = 1000});
    FormatGroup(state, "naa.ssd0", {"naa.cap0"});
    const std::string b = ListDisks(GetNeighbor(state, "b"))[1].storageUuid;
    for (int i = 0; i < 10; ++i) {
        Object& object = state.objects.emplace_back(Object{.uuid = MakeUuid("object " + std::to_string(i))});
        object.copies.push_back({FindDisk(state, "naa.cap0")->storageUuid});
        if (i >= 2) object.copies.push_back({b});
    }
    state.evacuationSeconds = 100;
}

class DecommissionTest : public testing::Test {
protected:
    DecommissionTest() { Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get()); }

    static size_t CountObjectsHere() {
        const World::Snapshot state = World::Get().Read();
        return PlanEvacuation(*state, ListOwnDisks(*state), EvacuationMode::EvacuateAllData).moved.size();
    }

    const Welmo::Test::RootFolder _root;
    const Welmo::Test::SimulatedClock _clock;
};

class OwnedHost : public DecommissionTest {
protected:
    OwnedHost() {
        World::Get().Own();
        Change(MakeCluster);
    }
};

TEST_F(OwnedHost, ShowsTheDataMoveAndEndsWithoutIt) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(0);
    EXPECT_EQ(Describe(), "3: 0%, 0 of 10 objects, 10240 of 10240 MB left");
    Pass(49);
    EXPECT_EQ(Describe(), "3: 40%, 4 of 10 objects, 6144 of 10240 MB left");
    Pass(50);
    EXPECT_EQ(Describe(), "3: 90%, 9 of 10 objects, 1024 of 10240 MB left");
    EXPECT_EQ(CountObjectsHere(), 10U);
    Pass(1);
    EXPECT_EQ(Describe(), "6: 100%, 10 of 10 objects, 0 of 10240 MB left");
    EXPECT_EQ(CountObjectsHere(), 0U);
    EXPECT_EQ(Number("majorVersion"), 1);
    EXPECT_EQ(Number("opId"), 77);
}

TEST_F(OwnedHost, AnswersEachRequest) {
    struct Case {
        const char* name;
        int jobType;
        World::Change change;
        int64_t seconds;
        const char* end;
        size_t objectsHere;
    };
    for (const Case& c : {
             Case{"data stays", 0, [](Host& state) { state.missingGb = 5; }, 0,
                  "6: 100%, 0 of 0 objects, 0 of 0 MB left", 10},
             Case{"only what is nowhere else moves", kEnsureAccessibility, [](Host&) {}, 100,
                  "6: 100%, 2 of 2 objects, 0 of 2048 MB left", 8},
             Case{"no room", kEvacuateAllData, [](Host& state) { state.missingGb = 5; }, 0, "5: 23", 10},
             Case{"an object is lost", kEnsureAccessibility,
                  [](Host& state) { state.objects[0].copies[0].bytesToSync = 1; }, 0, "5: 23", 10},
             Case{"no such job", 3, [](Host&) {}, 0, "5: 7", 10},
             Case{"it takes no time", kEvacuateAllData, [](Host& state) { state.evacuationSeconds = 0; }, 0,
                  "6: 100%, 10 of 10 objects, 0 of 10240 MB left", 0},
         }) {
        SCOPED_TRACE(c.name);
        const Host before = *World::Get().Read();
        Change(c.change);
        Write(DECOM_REQUESTED, c.jobType);
        if (c.seconds > 0) Pass(c.seconds - 1);
        EXPECT_NE(Describe(), c.end);
        Pass(c.seconds > 0 ? 1 : 0);
        EXPECT_EQ(Describe(), c.end);
        Change([&](Host& state) { state.missingGb = 0, state.objects[0].copies[0].bytesToSync = 0; });
        EXPECT_EQ(CountObjectsHere(), c.objectsHere);
        Change([&](Host& state) { state = before; });
    }
}

TEST_F(OwnedHost, StopsWhenItIsTold) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(45);
    Write(DECOM_CANCEL_REQUESTED, kEvacuateAllData);
    Pass(0);
    EXPECT_EQ(Number("decomState"), DECOM_CLEANING_UP);
    Pass(1);
    EXPECT_EQ(Describe(), "5: 224");

    for (const int phase : {DECOM_NONE, DECOM_DONE}) {
        Write(DECOM_REQUESTED, kEvacuateAllData);
        Pass(45);
        Write(phase);
        const int64_t revision = World::Get().Read()->entries.back().number;
        Pass(1000);
        EXPECT_EQ(World::Get().Read()->entries.back().number, revision);
    }
    Write(DECOM_NONE);
    EXPECT_EQ(CountObjectsHere(), 10U);
}

TEST_F(OwnedHost, FailsInTheMiddleWhenItCanNotGoOn) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(45);
    Change([](Host& state) { RemoveNode(state, "b"), RemoveNode(state, "d"); });
    Pass(5);
    EXPECT_EQ(Describe(), "5: 23");
    Evacuation refused;
    EXPECT_TRUE(ReadAuditReport(Read().at("auditReport").as_string().c_str(), refused));
    EXPECT_EQ(refused.missingHosts, 1U);
}

TEST_F(OwnedHost, CanBeSilencedAndBroken) {
    CallGate::Hold("Actor", "NODE_DECOM_STATE");
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(1000);
    EXPECT_EQ(Number("decomState"), DECOM_REQUESTED);
    Write(DECOM_CANCEL_REQUESTED, kEvacuateAllData);
    Pass(1000);
    CallGate::Release("Actor", "NODE_DECOM_STATE");
    Pass(0);
    EXPECT_EQ(Number("decomState"), DECOM_CLEANING_UP);
    Pass(1);

    CallGate::Fail("Actor", "NODE_DECOM_STATE", KELM_NO_MEMORY, 3);
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(29);
    EXPECT_EQ(Number("progress"), 20);
    Pass(1);
    EXPECT_EQ(Describe(), "5: 20");
}

TEST_F(OwnedHost, RepeatsWhatCanNotBeWritten) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(95);
    // Where the state's new file would be written.
    const std::filesystem::path obstacle = Welmo::System::RealPath(std::string(kPath) + ".new");
    std::filesystem::create_directories(obstacle);
    Pass(30);
    EXPECT_EQ(Number("progress"), 90);
    EXPECT_EQ(CountObjectsHere(), 10U);
    std::filesystem::remove(obstacle);
    Pass(1);
    EXPECT_EQ(Number("decomState"), DECOM_DONE);
    EXPECT_EQ(CountObjectsHere(), 0U);
}

TEST_F(OwnedHost, LeavesWitnessesAndOtherClustersAlone) {
    Write(DECOM_REQUESTED, kEvacuateAllData);
    Pass(15);
    const std::string cluster = World::Get().Read()->clusters[0].uuid;
    Change([&](Host& state) { LeaveCluster(state, cluster); });
    Pass(100);
    Change([&](Host& state) { JoinCluster(state, cluster, WITNESS, "", 1); });
    Pass(100);
    EXPECT_EQ(Number("progress"), 10);
    Change([&](Host& state) { LeaveCluster(state, cluster), JoinCluster(state, cluster, DATA_NODE, "", 1); });
    Pass(100);
    EXPECT_EQ(Number("decomState"), DECOM_DONE);
}

TEST_F(DecommissionTest, GoesOnWhereTheLastOwnerWasKilled) {
    World::Get().Apply(MakeCluster);
    Write(DECOM_MOVING_DATA, kEvacuateAllData, 40);
    Pass(1000);
    EXPECT_EQ(Number("progress"), 40);
    World::Get().Own();
    Pass(59);
    EXPECT_EQ(Number("progress"), 90);
    Pass(1);
    EXPECT_EQ(Number("decomState"), DECOM_DONE);
}

TEST_F(DecommissionTest, HasNothingToDoAfterAReboot) {
    World::Get().Apply(MakeCluster);
    Write(DECOM_MOVING_DATA, kEvacuateAllData, 40);
    {
        World other(kPath);
        other.Apply([](Host& state) { state.rebooting = true; });
    }
    World::Get().Own();
    Pass(1000);
    EXPECT_EQ(Describe(), "");
    EXPECT_THAT(CallGate::Calls(), testing::Not(testing::Contains("Actor NODE_DECOM_STATE")));
}

}  // namespace
}  // namespace SimulatedHost
