/*
 * Tests how memberships, neighbors and reboots show up in the directory and in the host's state.
 * The fixture's helpers change the state through World::Apply() and read the published entries
 * back with the directory's own query function, so the tests can cover the whole path from a
 * change to its entries. Owners() reduces the entries to short names, which makes their order and
 * health visible in one line.
 */
#include "platform/simulated_host/clusters.h"

#include <gmock/gmock.h>

#include <map>

#include "platform/directory/payload_codec.h"
#include "platform/directory/quilm.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using testing::ElementsAre;

const std::string kC = "0c000000-0000-0000-0000-000000000001";
const std::string kD = "0d000000-0000-0000-0000-000000000001";

class ClusterTest : public testing::Test {
protected:
    ClusterTest() { Quilm::Test::OpenClient(); }

    static void Change(const World::Change& change) { World::Get().Apply(change); }
    static void Join(const std::string& cluster, uint32_t type = DATA_NODE) {
        Change([&](Host& state) { JoinCluster(state, cluster, type, "", 1); });
    }
    static void Leave(const std::string& cluster) {
        Change([&](Host& state) { LeaveCluster(state, cluster); });
    }
    static void AddB() {
        // No uuid is given, so AddNode() derives it from the text "node b", which Owners() uses to
        // recognize this neighbor.
        Change([](Host& state) { AddNode(state, kC, {.name = "b", .disks = 2, .gb = 1000, .usedGb = 7}); });
    }
    static void SetAlive(const char* name, bool alive) {
        Change([&](Host& state) { ChangeNode(state, name, [&](Node& node) { node.alive = alive; }); });
    }
    /// Returns the owner of each directory entry of this type: "a" for this host, "b" for its neighbor. A "!" marks
    /// entries that aren't healthy, for example "b!".
    static std::vector<std::string> Owners(uint8_t type) {
        std::vector<std::string> owners;
        QuilmQuery query{};
        query.type = type;
        query.flags = QuilmQuery::kAnyOwner | QuilmQuery::kAnyUuid;
        QUILMEntryHeader header;
        // A `next` of 0 starts the search, and 1 continues it after the previous entry, until the
        // status isn't KELM_OK.
        for (int next = 0; QUILM_FindEntry(&query, next, &header, sizeof header) == KELM_OK; next = 1) {
            const std::string owner = PexaUuidToText(header.owner);
            const std::string name = owner == World::Get().Read()->nodeUuid ? "a"
                                     : owner == MakeUuid("node b")          ? "b"
                                                                            : "?";
            owners.push_back(name + (header.IsHealthy() ? "" : "!"));
        }
        return owners;
    }

    // Members are constructed before the constructor's body runs, so this folder is set up before
    // OpenClient() is called.
    const Welmo::Test::RootFolder _root;
};

TEST_F(ClusterTest, PublishesMembersAndDisksInTheDirectory) {
    Join(kC);
    AddB();
    Change([](Host& state) { FormatGroup(state, "naa.ssd0", {"naa.cap0"}); });
    EXPECT_THAT(Owners(QUILM_TYPE_NODE), ElementsAre("a", "b"));
    EXPECT_THAT(Owners(QUILM_TYPE_QUILM_MASTER), ElementsAre("a"));
    // The neighbor has three disks, because ListDisks() adds a cache disk to the two of AddB().
    // This host has the cache disk and the one capacity disk of its new group.
    EXPECT_THAT(Owners(QUILM_TYPE_DISK), ElementsAre("b", "b", "b", "a", "a"));
    EXPECT_THAT(Owners(QUILM_TYPE_PEXA_HOST_CAPACITY), ElementsAre("b"));

    SetAlive("b", false);
    EXPECT_THAT(Owners(QUILM_TYPE_DISK_STATUS), ElementsAre("b!", "b!", "b!", "a", "a"));
    SetAlive("b", true);
    EXPECT_THAT(Owners(QUILM_TYPE_DISK_STATUS), ElementsAre("b", "b", "b", "a", "a"));

    Change([](Host& state) { RemoveNode(state, "b"); });
    EXPECT_THAT(Owners(QUILM_TYPE_NODE), ElementsAre("a"));
    // Removing the neighbor deletes its NODE entry, but leaves its HOSTNAME entry behind as
    // unhealthy. Adding it again under the same uuid makes the entry healthy.
    EXPECT_THAT(Owners(QUILM_TYPE_HOSTNAME), ElementsAre("a", "b!"));
    AddB();
    EXPECT_THAT(Owners(QUILM_TYPE_HOSTNAME), ElementsAre("a", "b"));
}

TEST_F(ClusterTest, LeaderIsTheFirstLivingNodeThatJoined) {
    // The neighbor comes first in the list, so it leads whenever it is alive, and this host
    // replaces it only while it is dead.
    AddB();
    Join(kC);
    EXPECT_THAT(Owners(QUILM_TYPE_QUILM_MASTER), ElementsAre("b"));
    SetAlive("b", false);
    EXPECT_THAT(Owners(QUILM_TYPE_QUILM_MASTER), ElementsAre("a"));
    SetAlive("b", true);
    EXPECT_THAT(Owners(QUILM_TYPE_QUILM_MASTER), ElementsAre("b"));
}

TEST_F(ClusterTest, RejectsInvalidMemberships) {
    EXPECT_THROW(Join("00000000-0000-0000-0000-000000000000"), PexaCtlException);
    EXPECT_THROW(Leave(kC), PexaCtlException);
    Join(kC);
    EXPECT_THROW(Join(kC), PexaCtlException);
    // The host is a data node in kC, so the rule in CheckClusters() forbids a second membership,
    // even as a witness.
    EXPECT_THROW(Join(kD, WITNESS), PexaCtlException);
    Leave(kC);
    // Also shows that the rejected join left no trace of kD.
    EXPECT_TRUE(World::Get().Read()->clusters.empty());
    Join(kC, WITNESS);
    Join(kD, METADATA_NODE);
    Leave(kC);
    // The services keep running until the host leaves its last cluster.
    EXPECT_TRUE(World::Get().Read()->servicesRunning);
    Leave(kD);
    EXPECT_FALSE(World::Get().Read()->servicesRunning);
}

/// Writes a NODE_FITNESS entry through the directory's API, as the product does.
KELM_ReturnStatus Write(uint32_t fitness) {
    const std::vector<uint8_t> payload = MakePayload(QuilmNodeFitness{fitness});
    // The header and the payload share one buffer, with the payload directly after the header.
    std::vector<uint8_t> bytes(sizeof(QUILMEntryHeader) + payload.size());
    auto& header = *reinterpret_cast<QUILMEntryHeader*>(bytes.data());
    header.uuid = header.owner = kThisHostUuid;
    header.typeByte = QUILM_TYPE_NODE_FITNESS;
    header.payloadLength = static_cast<uint32_t>(payload.size());
    std::copy(payload.begin(), payload.end(), bytes.begin() + sizeof header);
    return QUILM_UpdateEntry(&header, nullptr, nullptr);
}

TEST_F(ClusterTest, KeepsWrittenEntriesUntilARebootOrANewEntryFromTheKernel) {
    EXPECT_EQ(Write(1), KELM_SHUTTING_DOWN);
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Join(kC);
    EXPECT_EQ(Write(1), KELM_OK);
    EXPECT_EQ(Write(1), KELM_OK) << "Writing the same entry again must create a new revision";
    // The second write replaced the first instead of adding an entry.
    EXPECT_EQ(World::Get().Read()->entries.size(), 1U);
    EXPECT_THAT(Owners(QUILM_TYPE_NODE_FITNESS), ElementsAre("a"));

    // The kernel writes the HOSTNAME entry. If the entry is deleted, it is missing until the kernel writes a new one.
    QUILMEntryHeader header{};
    header.uuid = header.owner = kThisHostUuid;
    header.typeByte = QUILM_TYPE_HOSTNAME;
    EXPECT_EQ(QUILM_DeleteEntry(&header, 0, 0), KELM_OK);
    EXPECT_EQ(QUILM_DeleteEntry(&header, 0, 0), KELM_NOT_FOUND);
    EXPECT_THAT(Owners(QUILM_TYPE_HOSTNAME), ElementsAre());
    Change([](Host& state) { state.hostName = "renamed"; });
    EXPECT_THAT(Owners(QUILM_TYPE_HOSTNAME), ElementsAre("a"));

    // Reboot() works on a copy here, so the state in World stays as it is. The written entries are
    // lost, but the membership survives.
    Host state = *World::Get().Read();
    Reboot(state);
    EXPECT_TRUE(state.entries.empty());
    EXPECT_EQ(GetOwnCluster(state)->uuid, kC);
}

}  // namespace
}  // namespace SimulatedHost
