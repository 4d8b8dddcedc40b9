#include "platform/simulated_host/object_conversion.h"

#include <gtest/gtest.h>

#include <boost/json.hpp>

#include "platform/directory/payload_json.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/storage_pool.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using Welmo::CallGate;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
constexpr const char* kActor = "QUILM_HOST_ENCR_STATE";
constexpr int kInProgress = 1;
constexpr int kAborted = 4;

void AdvanceClock(int64_t seconds) { Welmo::Test::SimulatedClock::Advance(seconds * 1'000'000); }

/// Tests with a host that has four unencrypted objects of 1 GB. Its neighbor b has two such objects, and its neighbor d
/// has none. The objects are to be converted to the data key d1.
class ObjectConversion : public testing::Test {
protected:
    ObjectConversion() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        World::Get().Apply([](Host& state) {
            JoinCluster(state, kCluster, DATA_NODE, "", 2);
            for (const char* name : {"b", "d"}) AddNode(state, kCluster, {.name = name, .disks = 1, .gb = 1000});
            AddToPool(state, "naa.cap0");
            const std::string here = FindDisk(state, "naa.cap0")->storageUuid;
            const std::string there = ListDisks(GetNeighbor(state, "b"))[1].storageUuid;
            for (int i = 0; i < 6; ++i) {
                state.objects.push_back({.uuid = std::to_string(i), .copies = {{.disk = i < 4 ? here : there}}});
            }
            Encryption encryption = state.encryption;
            encryption.dekId = "d1";
            encryption.wrappedDek = WrapKey("", "key");
            encryption.dekVerifier = MakeVerifier("key");
            encryption.dekGenerationId = 3;
            Configure(state, encryption);
        });
    }

    /// Writes the cluster's directory entry about the conversion, as the node that controls it would do.
    static void WriteConversionState(int conversionState, const char* dekId = "d1") {
        World::Get().Apply([&](Host& state) {
            const std::vector<uint8_t> payload = ChangePayload(
                "QuilmClusterEncrStateEntry", {}, {{"genNum", 3}, {"dekId", dekId}, {"state", conversionState}});
            WriteNodeEntry(state, QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE, kCluster, payload, false);
        });
    }
    static void DeleteCounts() {
        World::Get().Apply([](Host& state) {
            std::erase_if(state.entries,
                          [](const WrittenEntry& entry) { return entry.type == QUILM_TYPE_QUILM_HOST_ENCR_STATE; });
        });
    }
    /// Returns the progress that a node has published, for example "1 of 4" or "1 of 4, 2 failed". Returns "-" if it
    /// has published nothing yet. An empty name means this host. Also checks the published numbers of bytes.
    static std::string Counts(const std::string& name = "") {
        const World::Snapshot state = World::Get().Read();
        Host copy = *state;
        const std::string node = name.empty() ? state->nodeUuid : GetNeighbor(copy, name).uuid;
        for (const WrittenEntry& entry : state->entries) {
            if (entry.type != QUILM_TYPE_QUILM_HOST_ENCR_STATE || entry.uuid != node) continue;
            const boost::json::object record = PayloadToJson("QuilmHostEncrStateEntry", GetPayload(entry));
            const auto get = [&](const char* field) { return boost::json::value_to<uint64_t>(record.at(field)); };
            EXPECT_EQ(get("nBytesProcessed"), get("nObjProcessed") << 30);
            EXPECT_EQ(get("nBytesToProcess"), get("nObjToProcess") << 30);
            EXPECT_EQ(get("errorCode") != 0, get("nObjFailed") != 0);
            const std::string failed = std::to_string(get("nObjFailed"));
            return std::to_string(get("nObjProcessed")) + " of " +
                   std::to_string(get("nObjProcessed") + get("nObjToProcess")) +
                   (failed == "0" ? "" : ", " + failed + " failed");
        }
        return "-";
    }
    /// Returns the uuids of the objects that are encrypted with the new key, without separators.
    static std::string Converted() {
        std::string converted;
        for (const auto state = World::Get().Read(); const Object& object : state->objects) {
            if (object.dekId == "d1" && object.generation == 3) converted += object.uuid;
        }
        return converted;
    }

    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
};

TEST_F(ObjectConversion, EachNodeConvertsItsObjectsOneByOne) {
    World::Get().Own();
    AdvanceClock(10);
    EXPECT_EQ(Counts(), "-");
    WriteConversionState(kInProgress);
    AdvanceClock(0);
    EXPECT_EQ(Counts() + "; " + Counts("b") + "; " + Counts("d"), "0 of 4; 0 of 2; 0 of 0");
    AdvanceClock(1);
    EXPECT_EQ(Converted(), "04");
    AdvanceClock(1);
    EXPECT_EQ(Counts() + "; " + Counts("b"), "2 of 4; 2 of 2");

    // Any other state than "in progress" stops the conversion. The next conversion handles the remaining objects.
    WriteConversionState(kAborted);
    AdvanceClock(10);
    EXPECT_EQ(Converted(), "0145");
    DeleteCounts();
    WriteConversionState(kInProgress);
    AdvanceClock(2);
    EXPECT_EQ(Counts() + "; " + Counts("b"), "2 of 2; 0 of 0");
    EXPECT_EQ(Converted(), "012345");
}

TEST_F(ObjectConversion, LeavesFailedObjectsUnchanged) {
    World::Get().Own();
    World::Get().Apply([](Host& state) { RemoveNode(state, "b"), RemoveNode(state, "d"); });
    CallGate::Fail("Actor", kActor, KELM_NO_MEMORY, 2);
    WriteConversionState(kInProgress);
    AdvanceClock(2);
    EXPECT_EQ(Counts(), "1 of 3, 1 failed");
    AdvanceClock(10);
    EXPECT_EQ(Counts(), "3 of 3, 1 failed");
    EXPECT_EQ(Converted(), "023");
    DeleteCounts();
    AdvanceClock(1);
    EXPECT_EQ(Converted(), "0123");
}

// An object must not be reported as converted if its data is inaccessible or the new key is unknown.
TEST_F(ObjectConversion, WaitsForUnavailableDataAndKeys) {
    World::Get().Own();
    WriteConversionState(kInProgress, "d2");
    AdvanceClock(10);
    EXPECT_EQ(Counts(), "-");
    World::Get().Apply([](Host& state) { UnmountFromPool(state, "naa.cap0"); });
    CallGate::Hold("Actor", kActor);
    WriteConversionState(kInProgress);
    AdvanceClock(10);
    EXPECT_EQ(Counts(), "-");
    CallGate::Release("Actor", kActor);
    AdvanceClock(10);
    EXPECT_EQ(Counts() + " " + Converted(), "0 of 0 45");
    World::Get().Apply([](Host& state) { ReaddToPool(state, "naa.cap0"); });
    AdvanceClock(4);
    EXPECT_EQ(Counts() + " " + Converted(), "4 of 4 012345");
}

TEST_F(ObjectConversion, ResumesAfterItsOwnerWasKilled) {
    WriteConversionState(kInProgress);
    World::Get().Apply([](Host& state) {
        TakeConversionStep(state, state.nodeUuid, KELM_OK);
        TakeConversionStep(state, state.nodeUuid, KELM_OK);
    });
    AdvanceClock(10);
    EXPECT_EQ(Counts(), "1 of 4");
    World::Get().Own();
    AdvanceClock(2);
    EXPECT_EQ(Counts(), "3 of 4");
}

}  // namespace
}  // namespace SimulatedHost
