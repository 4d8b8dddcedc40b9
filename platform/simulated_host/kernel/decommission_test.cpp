/*
 * Tests the decommissioning helpers against a simulated host and its cluster directory. FullEntry
 * builds entries in the memory layout that the kernel calls expect, Join() makes the host a member
 * of a cluster, and WriteDisk() publishes disk entries with the function under test. Results are
 * checked through the same helpers, through a directory query or in the host's state. The
 * remaining tests cover operation ids and audit reports, which need no cluster.
 */
#include "platform/kernel_control/decommission.h"

#include <gmock/gmock.h>

#include <cstring>

#include "platform/directory/payload_codec.h"
#include "platform/directory/quilm.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/hooks.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::Host;
using SimulatedHost::World;

const std::string kC = "0c000000-0000-0000-0000-000000000001";
const std::string kD = "0d000000-0000-0000-0000-000000000001";
const std::string kDisk1 = "52000000-0000-0000-0000-000000000001";
const std::string kDisk2 = "52000000-0000-0000-0000-000000000002";

// A directory entry in one block of memory: the header with its payload directly behind it. The
// functions under test find the payload by its distance from the header, so the two can't be
// separate objects.
class FullEntry {
public:
    FullEntry(uint8_t type, const PEXAUUID& uuid, const QuilmDecomStateEntry& record) {
        const std::vector<uint8_t> payload = MakePayload(record);
        // New bytes are zero, so header fields that aren't set below are 0. The buffer isn't
        // resized again, which keeps references from Header() valid as long as the object lives.
        _bytes.resize(sizeof(QUILMEntryHeader) + payload.size());
        std::memcpy(_bytes.data() + sizeof(QUILMEntryHeader), payload.data(), payload.size());
        Header().uuid = uuid;
        Header().owner = kThisHostUuid;
        Header().typeByte = type;
        Header().payloadLength = static_cast<uint32_t>(payload.size());
    }
    QUILMEntryHeader& Header() { return *reinterpret_cast<QUILMEntryHeader*>(_bytes.data()); }

private:
    std::vector<uint8_t> _bytes;
};

class DecommissionCalls : public testing::Test {
protected:
    DecommissionCalls() { Quilm::Test::OpenClient(); }

    static void Join(const std::string& cluster, uint32_t type) {
        World::Get().Apply([&](Host& state) { SimulatedHost::JoinCluster(state, cluster, type, "", 1); });
    }
    static void WriteDisk(const std::string& disk, uint32_t state) {
        PEXAUUID uuid{};
        PexaUuidFromText(disk, uuid);
        char report[] = "none";
        QuilmDecomStateEntry record{};
        record.decomState = state;
        // The text only has to live until the record is turned into a payload. It gives the entry
        // allocated content, so that the search has something to release.
        record.auditReport = report;
        // The temporary entry lives until the end of the call, so its header can be passed by
        // reference. The host must have joined kC before.
        PexaUtil::UpdateDecomEntryForClusters(FullEntry(QUILM_TYPE_DISK_DECOM_STATE, uuid, record).Header(), {kC});
    }

    const Welmo::Test::RootFolder _root;
};

TEST_F(DecommissionCalls, FindsTheActiveDiskEntryAndDeletesEntries) {
    QuilmDecomStateEntry found{};
    // An arbitrary value that shows that a search without a result leaves the caller's record
    // alone.
    found.progress = 7;
    EXPECT_FALSE(PexaUtil::FindDiskDecommEntryWithoutUuid(found, true));
    Join(kC, SimulatedHost::DATA_NODE);
    EXPECT_FALSE(PexaUtil::FindDiskDecommEntryWithoutUuid(found, true));
    EXPECT_EQ(found.progress, 7U);

    // Phase 5 is a failed evacuation. It is found as long as there is no active one, but gives way
    // to phase 10 below.
    WriteDisk(kDisk1, 5);
    ASSERT_TRUE(PexaUtil::FindDiskDecommEntryWithoutUuid(found, true));
    EXPECT_EQ(found.decomState, 5U);
    EXPECT_EQ(found.auditReport, nullptr);
    WriteDisk(kDisk2, 10);
    ASSERT_TRUE(PexaUtil::FindDiskDecommEntryWithoutUuid(found, true));
    EXPECT_EQ(found.decomState, 10U);

    PexaUtil::DeleteDiskDecomEntry(kDisk2);
    // Deleting an entry that is already gone isn't an error.
    PexaUtil::DeleteDiskDecomEntry(kDisk2);
    ASSERT_TRUE(PexaUtil::FindDiskDecommEntryWithoutUuid(found, true));
    EXPECT_EQ(found.decomState, 5U);
    EXPECT_THROW(PexaUtil::DeleteDiskDecomEntry("h1"), PexaCtlException);
}

TEST_F(DecommissionCalls, CompletesTheRequestOfAWitnessInAllItsClusters) {
    Join(kC, SimulatedHost::WITNESS);
    Join(kD, SimulatedHost::WITNESS);
    QuilmDecomStateEntry record{};
    record.decomState = 1;
    record.progress = 3;
    // The entry is built while the record is still in state 1. The next call must update both the
    // record and the payload in this buffer.
    FullEntry entry(QUILM_TYPE_NODE_DECOM_STATE, kThisHostUuid, record);
    EXPECT_EQ(PexaUtil::WitnessUpdateDecomState(record, entry.Header()), KELM_OK);
    EXPECT_EQ(record.decomState, 6U);

    // kDisk1 isn't a cluster of this host. It comes second, so that the failure happens after the
    // entry for kC has been written.
    EXPECT_THROW(PexaUtil::UpdateDecomEntryForClusters(entry.Header(), {kC, kDisk1}), PexaCtlException);
    EXPECT_TRUE(World::Get().Read()->entries.empty()) << "must write to all clusters or to none";
    PexaUtil::UpdateDecomEntryForClusters(entry.Header(), {kC, kD});
    for (const std::string& cluster : {kC, kD}) {
        QuilmQuery query{};
        // The query can use the placeholder for this host, although the entry is stored with the
        // node's real uuid.
        query.owner = query.uuid = kThisHostUuid;
        query.type = QUILM_TYPE_NODE_DECOM_STATE;
        PexaUuidFromText(cluster, query.cluster);
        QUILMEntryHeader* written = nullptr;
        ASSERT_EQ(QUILM_FindFullEntryByQueryForCluster(&query, 0, &exprDefaultAlloc, &written, nullptr), KELM_OK)
            << cluster;
        EXPECT_TRUE(written->IsHealthy());
        // The record is in state 6 by now, so this also proves that the completed state has
        // reached the payload.
        EXPECT_EQ(std::vector(written->Payload(), written->Payload() + written->payloadLength), MakePayload(record));
        // The query allocated the entry with this allocator, so it must be released with the same
        // one.
        exprDefaultAlloc.free(nullptr, written);
    }

    // State 9 is a cancel request. Only a request to enter maintenance mode (state 1) may be marked as completed.
    record.decomState = 9;
    EXPECT_NE(PexaUtil::WitnessUpdateDecomState(record, entry.Header()), KELM_OK);
    EXPECT_EQ(record.decomState, 9U);
}

TEST_F(DecommissionCalls, RecordsOperationIdsThatAreHexadecimalNumbers) {
    // "ffffffff" is the largest id that fits into 32 bits, and "100000000" is one more. Empty text
    // and text that is only partly a number also give 0.
    for (const auto& [text, number] : std::initializer_list<std::pair<const char*, uint32_t>>{
             {"123", 0x123}, {"ffffffff", 0xffffffff}, {"", 0}, {"100000000", 0}, {"12-ab", 0}, {"EnterMode", 0}}) {
        HostCtl::Pexa::PexaInfo::getOpIdCallback = [id = std::string(text)] { return id; };
        QuilmDecomStateEntry record{};
        // Shows that an unusable id overwrites the old value with 0 instead of keeping it.
        record.opId = 5;
        PexaUtil::RecordOpIdOnDecommission(record);
        EXPECT_EQ(record.opId, number) << text;
    }
}

TEST_F(DecommissionCalls, ParsesAuditReports) {
    const auto parse = [](const std::string& report) {
        // Values that no report here produces, so that the last check can tell untouched variables
        // from parsed ones.
        uint32_t newHosts = 9;
        uint32_t newHostsGb = 9;
        uint32_t existingHostsGb = 9;
        std::string detail = "none";
        PexaUtil::ParseAuditReport(report, newHosts, newHostsGb, existingHostsGb, detail);
        return std::to_string(newHosts) + " " + std::to_string(newHostsGb) + " " + std::to_string(existingHostsGb) +
               " " + detail;
    };
    SimulatedHost::EvacuationPlan refused;
    refused.missingGb = 500;
    EXPECT_EQ(parse(SimulatedHost::WriteAuditReport(refused)), "0 0 500 ");
    refused.missingHosts = 1;
    EXPECT_EQ(parse(SimulatedHost::WriteAuditReport(refused)), "1 500 0 ");
    refused.blockedBy = kDisk1;
    // The plan still lacks 500 GB and one host, but a report about a blocking object names only
    // that object, so the three numbers come back as 0 and the report becomes the detail.
    EXPECT_EQ(parse(SimulatedHost::WriteAuditReport(refused)),
              "0 0 0 Decommission is not allowed with object " + kDisk1);
    EXPECT_EQ(parse("out of luck"), "9 9 9 none");
}

}  // namespace
}  // namespace KelmCtl::Pexa
