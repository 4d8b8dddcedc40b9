/*
 * Checks the warnings and the health decision of the entry readers against a simulated directory.
 * The fixture sets up the application, this node and its cluster before it opens the client, and
 * captures the log. The tests then write entries to the directory and read them back through
 * RetrieveFullQuilmEntry().
 */
#include "provider/capacity/entry_readers.h"

#include <gtest/gtest.h>

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/log_sinks.h"
#include "platform/simulated_host/directory/testing.h"

namespace PexaCapacity {
namespace {

using namespace Quilm::Test;
using Welmo::CallGate;

class EntryReadersTest : public testing::Test {
protected:
    EntryReadersTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
        OpenClient();
    }

    /// Reads a damaged entry, and then an entry for which the directory returns an error. Checks that each of them
    /// causes one warning. `unmarshal` and `retrieve` are the texts before the entry's uuid in these warnings.
    template <class Info>
    void ExpectWarnings(const std::string& unmarshal, const std::string& retrieve) {
        const QUILMEntryHeader header = Header(Info::kType, kThisNode);
        // Three bytes are no valid payload for these records, so the lookup succeeds and the
        // failure comes from Decode().
        directory.WriteEntry(kCluster, header, {1, 2, 3});
        Info info;
        EXPECT_EQ(RetrieveFullQuilmEntry(header, kCluster, info), KELM_BAD_PARAM);
        // The next call of ExpectWarnings() in the same test expects KELM_BAD_PARAM from this
        // lookup again, so the failure must not outlast the read below.
        CallGate::Fail("QUILM_FindFullEntryByHeaderForCluster", "", KELM_FAILURE);
        EXPECT_EQ(RetrieveFullQuilmEntry(header, kCluster, info), KELM_FAILURE);
        const std::string uuid = PexaUuidToText(kThisNode);
        EXPECT_EQ(log.Count(unmarshal + uuid + ": Bad parameter"), 1) << unmarshal;
        EXPECT_EQ(log.Count(retrieve + uuid + ": Failure"), 1) << retrieve;
        // Both host capacity types log the same text for a failed lookup. Without this, the second
        // of them would count 2 such warnings instead of 1.
        log.Clear();
    }

    Quilm::Directory& directory = Quilm::Directory::Get();
    Welmo::Test::LogCapture log;
};

TEST_F(EntryReadersTest, LogsWhichEntryCouldNotBeRead) {
    ExpectWarnings<QuilmDiskStatusInfo>("Error unmarshalling DISK_STATUS for ",
                                        "Error retrieving full DISK_STATUS for ");
    ExpectWarnings<QuilmDiskHealthInfo>("Failed to unmarshall health entry for disk ",
                                        "Failed to retrieve full health entry for disk ");
    ExpectWarnings<QuilmHostCapacityInfo>("Failed to unmarshall host capacity entry for host ",
                                          "Failed to query host capacity entry for host ");
    ExpectWarnings<QuilmHostCapacitySingleTierInfo>("Failed to unmarshall host capacity single tier entry for host ",
                                                    "Failed to query host capacity entry for host ");
}

TEST_F(EntryReadersTest, ReportsADiskAsUnhealthyIfAnyOfThreeFlagsIsSet) {
    for (int bit = 0; bit < 32; ++bit) {
        const QUILMEntryHeader header = Header(QUILM_TYPE_HEALTH_STATUS, kThisNode);
        QuilmHealthStatusEntry record{};
        record.healthFlags = 1U << bit;
        directory.WriteEntry(kCluster, header, MakePayload(record));
        // A new structure starts with isHealthy == false, so a true result proves that Extract()
        // has run.
        QuilmDiskHealthInfo info;
        EXPECT_EQ(RetrieveFullQuilmEntry(header, kCluster, info), KELM_OK);
        // Bits 4, 5 and 6 (0x10, 0x20 and 0x40) must make the disk unhealthy, and the other 29
        // must not.
        EXPECT_EQ(info.isHealthy, bit < 4 || bit > 6) << bit;
    }
}

}  // namespace
}  // namespace PexaCapacity
