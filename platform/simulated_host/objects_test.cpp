#include "platform/simulated_host/objects.h"

#include <gmock/gmock.h>

#include "platform/directory/object_configuration.h"
#include "platform/directory/quilm.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using testing::ElementsAre;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kO1 = "01000000-0000-0000-0000-000000000001";
const std::string kO2 = "02000000-0000-0000-0000-000000000002";

/// Tests with a host called a, which has one disk group and is in site-a. Its neighbors b and d are in site-b.
class ObjectTest : public testing::Test {
protected:
    ObjectTest() {
        Change([](Host& state) {
            state.hostName = "a";
            state.faultDomain = "site-a";
            JoinCluster(state, kCluster, DATA_NODE, "", 1);
            for (const char* name : {"b", "d"}) {
                AddNode(state, kCluster, {.name = name, .faultDomain = "site-b", .disks = 1, .gb = 1000});
            }
            FormatGroup(state, "naa.ssd0", {"naa.cap0"});
        });
    }

    static void Change(const World::Change& change) { World::Get().Apply(change); }
    static void Add(const Object& object, const std::string& on) {
        Change([&](Host& state) { AddObject(state, object, on); });
    }
    static void SetAlive(const char* name, bool alive) {
        Change([&](Host& state) { ChangeNode(state, name, [&](Node& node) { node.alive = alive; }); });
    }
    static void ChangeCopy(const std::string& on, const std::function<void(Copy& copy)>& change) {
        Change([&](Host& state) { change(GetCopy(state, state.objects[0], on)); });
    }

    static std::string NameOf(const PEXAUUID& node) {
        const World::Snapshot state = World::Get().Read();
        for (const Node& known : GetFirstCluster(*state)->nodes) {
            if (known.uuid == PexaUuidToText(node)) return Describe(*state, known).name;
        }
        return "?";
    }
    static std::vector<Quilm::Entry> List(uint8_t type) {
        QuilmQuery query{};
        query.type = type;
        query.flags = QuilmQuery::kAnyOwner | QuilmQuery::kAnyUuid;
        std::vector<Quilm::Entry> found;
        Quilm::Entry entry;
        for (bool next = false; Quilm::Directory::Get().Find(query, next, nullptr, entry) == KELM_OK; next = true) {
            found.push_back(entry);
        }
        return found;
    }
    /// Returns the owner of each directory entry of this type. A "!" marks entries that aren't healthy, for example
    /// "b!".
    static std::vector<std::string> Owners(uint8_t type) {
        std::vector<std::string> owners;
        for (const Quilm::Entry& entry : List(type)) {
            owners.push_back(NameOf(entry.header.owner) + (entry.header.IsHealthy() ? "" : "!"));
        }
        return owners;
    }
    /// Parses the payload of a directory entry. Use this only for records without pointers, because nobody would free
    /// what they point to.
    template <class Record>
    static Record Read(const Quilm::Entry& entry) {
        Record record{};
        EXPECT_EQ(ReadPayload(entry.payload.data(), static_cast<uint32_t>(entry.payload.size()), record), KELM_OK);
        return record;
    }
    /// Returns the first object's status from the directory.
    static PexaConfigurationPolicyState Status() {
        return Read<PexaConfigurationPolicyState>(List(QUILM_TYPE_CONFIG_STATUS).at(0));
    }
    /// Returns the first object's state, without the bits that describe its encryption.
    static uint32_t StateWord() { return Status().state & 0xff; }
    /// Returns the state, the missing bytes and the flags of each copy of the first object, for example "5:0:0".
    static std::vector<std::string> Components() {
        const std::vector<uint8_t> payload = List(QUILM_TYPE_DOBM_OBJECT).at(0).payload;
        PexaDobmNode* root = nullptr;
        EXPECT_EQ(PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, payload.data(),
                                                   static_cast<uint32_t>(payload.size()), &root),
                  KELM_OK);
        EXPECT_EQ(root->referenceValue, 2U);
        EXPECT_EQ(root->firstChild->type, DOBM_NODE_COPIES);
        std::vector<std::string> components;
        for (const PexaDobmNode* node = root->firstChild->firstChild; node != nullptr; node = node->nextSibling) {
            EXPECT_EQ(node->marker, node->bytesToSync != 0 ? 1U : 0U);
            char text[80];
            std::snprintf(text, sizeof text, "%lu:%lu:%x%s", node->state, node->bytesToSync, node->componentFlags,
                          node->suspended.values[0] != 0 ? " suspended" : "");
            components.emplace_back(text);
        }
        PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root);
        return components;
    }
    static uint64_t WriteRate(const std::string& node) {
        for (const Quilm::Entry& entry : List(QUILM_TYPE_DISK_STATUS)) {
            const auto status = Read<QuilmDiskStatus>(entry);
            EXPECT_EQ(status.dgAvgRecWriteBytesPerSec, status.dgAvgTotalWriteBytesPerSec);
            if (NameOf(entry.header.owner) == node && status.dgAvgRecWriteBytesPerSec != 0) {
                return status.dgAvgRecWriteBytesPerSec;
            }
        }
        return 0;
    }

    const Welmo::Test::RootFolder _root;
};

TEST_F(ObjectTest, PublishesObjectsInTheDirectory) {
    Add({.uuid = kO1, .size = 100, .name = "vm1", .version = 19, .haMetadata = "vm1;prio=1", .locality = "site-b"},
        "b a");
    for (const uint8_t type : {QUILM_TYPE_DOBM_OBJECT, QUILM_TYPE_CONFIG_STATUS, QUILM_TYPE_POLICY,
                               QUILM_TYPE_NUVKO_NAME, QUILM_TYPE_HA_METADATA}) {
        EXPECT_THAT(Owners(type), ElementsAre("b")) << QuilmEntryTypeToString(type);
    }
    EXPECT_EQ(Status().objectVersion, 19U);
    EXPECT_EQ(PexaUuidToText(Status().readLocalityFdId), GetFaultDomainId({.faultDomain = "site-b"}));
    EXPECT_EQ(StateWord(), 7U);
    EXPECT_THAT(Components(), ElementsAre("5:0:0", "5:0:0"));

    Add({.uuid = kO2}, "a");
    EXPECT_THAT(Owners(QUILM_TYPE_DOBM_OBJECT), ElementsAre("b", "a"));
    EXPECT_THAT(Owners(QUILM_TYPE_NUVKO_NAME), ElementsAre("b"));
    Change([](Host& state) { RemoveObject(state, kO1), LeaveCluster(state, kCluster); });
    EXPECT_THAT(Owners(QUILM_TYPE_DOBM_OBJECT), ElementsAre());
    Change([](Host& state) { JoinCluster(state, "0d000000-0000-0000-0000-000000000001", DATA_NODE, "", 1); });
    EXPECT_THAT(Owners(QUILM_TYPE_DOBM_OBJECT), ElementsAre("a"));
}

TEST_F(ObjectTest, CopiesMustResyncAfterTheirDiskWasLost) {
    Add({.uuid = kO1, .size = 100}, "a b");
    Change([](Host& state) { PullDisk(state, "naa.cap0"); });
    EXPECT_EQ(StateWord(), 3U);
    EXPECT_THAT(Components(), ElementsAre("7:100:1000000", "5:0:0"));
    // While both copies are unreachable, nobody can write to the object. The copy on b is therefore still complete.
    SetAlive("b", false);
    EXPECT_EQ(StateWord(), 0x20U);
    EXPECT_THAT(Components(), ElementsAre("7:100:1000000", "7:0:0"));
    Change([](Host& state) { ReturnDisk(state, "naa.cap0"), MountDisks(state); });
    EXPECT_EQ(StateWord(), 0x20U);
    SetAlive("b", true);
    EXPECT_EQ(StateWord(), 3U);
    EXPECT_THAT(Components(), ElementsAre("6:100:1000000", "5:0:0"));
}

TEST_F(ObjectTest, ReportsActiveAndQueuedResyncs) {
    Add({.uuid = kO1}, "a b d");
    Change([](Host& state) { state.resyncRate = 1'000'000; });
    EXPECT_EQ(WriteRate("a"), 0U);
    ChangeCopy("naa.cap0", [](Copy& copy) { copy = {copy.disk, 3'000'000, "repair", "active"}; });
    ChangeCopy("b", [](Copy& copy) { copy = {copy.disk, 5, "evacuate", "suspended"}; });
    EXPECT_THAT(Components(), ElementsAre("6:3000000:10000", "6:5:20000 suspended", "5:0:0"));
    EXPECT_EQ(WriteRate("a"), 1'000'000U);
    EXPECT_EQ(WriteRate("b"), 0U);
    EXPECT_THAT(Owners(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES), ElementsAre());

    Add({.uuid = kO2}, "a b");
    Change([](Host& state) {
        for (Object& object : state.objects) {
            GetCopy(state, object, "b").status = "queued";
            GetCopy(state, object, "b").bytesToSync = 7;
        }
        GetCopy(state, state.objects[0], "a").status = "queued";
    });
    EXPECT_EQ(WriteRate("a"), 0U);
    EXPECT_THAT(Components(), ElementsAre("5:3000000:10000", "5:7:20000", "5:0:0"));
    std::vector<std::string> queues;
    for (const Quilm::Entry& entry : List(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES)) {
        const auto bytes = Read<QuilmSlackSpaceResyncBytes>(entry);
        for (uint32_t i = 0; i < bytes.numEntries; ++i) {
            const SlackSpaceResyncBytesPerIntent& queue = bytes.entries[i];
            queues.push_back(NameOf(entry.header.owner) + " " + std::to_string(queue.objectsToSync) + " " +
                             std::to_string(queue.bytesToSync));
        }
    }
    EXPECT_THAT(queues, testing::UnorderedElementsAre("a 1 3000000", "b 1 7", "b 1 7"));
}

TEST_F(ObjectTest, RejectsDuplicateObjectsAndCopies) {
    Add({.uuid = kO1}, "a b");
    const auto copyObject = [](Host& state) { state.objects.push_back(Object(state.objects[0])); };
    const auto copyCopy = [](Host& state) { state.objects[0].copies[1].disk = state.objects[0].copies[0].disk; };
    EXPECT_THROW(Change(copyObject), PexaCtlException);
    EXPECT_THROW(Change(copyCopy), PexaCtlException);
}

TEST_F(ObjectTest, PlacesCopiesOnRequestedOrLivingNodes) {
    const auto nodesOf = [](const std::string& on) {
        Add({.uuid = kO1}, on);
        const World::Snapshot state = World::Get().Read();
        std::string nodes;
        for (const Copy& copy : state->objects[0].copies) {
            for (const Place& place : ListPlaces(*state)) nodes += place.disk == copy.disk ? place.nodeName : "";
        }
        Change([](Host& state) { RemoveObject(state, kO1); });
        return nodes;
    };
    EXPECT_EQ(nodesOf(""), "ab");
    EXPECT_EQ(nodesOf(" d.disk1  naa.cap0"), "da");
    for (const char* on : {"e", "a a", "naa.ssd0", "naa.cap1"}) EXPECT_THROW(nodesOf(on), PexaCtlException) << on;
    SetAlive("b", false);
    EXPECT_EQ(nodesOf(""), "ad");
    EXPECT_EQ(nodesOf("b"), "b");
    SetAlive("d", false);
    EXPECT_EQ(nodesOf(""), "a");
}

}  // namespace
}  // namespace SimulatedHost
