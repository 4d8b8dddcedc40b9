/*
 * Tests how dump requests are read and what JSON they produce, against a simulated directory. The
 * fixture joins a cluster, Write() puts text entries into its directory, and Dump() goes through
 * both ReadDumpRequest() and DumpDirectory(), so the dump tests also depend on the parsing of a
 * type name. Results are checked by parsing the JSON and by counting messages in the captured log.
 */
#include "provider/managed_objects/directory_dump.h"

#include <gmock/gmock.h>

#include <boost/json.hpp>

#include "platform/directory/expression.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/log_sinks.h"
#include "platform/simulated_host/directory/testing.h"

namespace Hostsvc {
namespace {

using namespace Quilm::Test;

class DirectoryDumpTest : public testing::Test {
protected:
    DirectoryDumpTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
    }

    // Each item lists a type, then optionally a uuid and an owner. Fields beyond the item's length
    // stay unset, but the type must be there, because item[0] is read unchecked.
    static DumpRequest Request(const std::vector<std::vector<std::string>>& items) {
        const Welmo::Ref<DumpRequest::Items> queries(new DumpRequest::Items);
        for (const auto& item : items) {
            const Welmo::Ref<Kor::Host::PexaInternalSystemQuilmQuery> query(
                new Kor::Host::PexaInternalSystemQuilmQuery);
            query->type = item[0];
            if (item.size() > 1) query->uuid = item[1];
            if (item.size() > 2) query->owner = item[2];
            queries->push_back(query);
        }
        return ReadDumpRequest(queries.Get());
    }

    static std::string Dump(uint32_t memoryMax = 8 << 20) { return DumpDirectory(Request({{"SYMBOL"}}), memoryMax); }

    /// Writes a directory entry whose payload is a text.
    void Write(uint64_t number, const std::string& text) {
        directory.WriteEntry(kCluster, Header(QUILM_TYPE_SYMBOL, Uuid(number)), ExpressionWriter().Text(text).Bytes());
    }

    Welmo::Test::LogCapture log;
    Quilm::Directory& directory = Quilm::Directory::Get();
};

TEST_F(DirectoryDumpTest, ReadsTypesUuidsAndOptionsInAnyOrder) {
    struct Case {
        const char* type;
        int expected;  // 0 if the type is invalid
    };
    // A leading space, a plus sign and trailing text are tolerated around a number, so " +4x"
    // selects type 4. Names must match in case: "DISK" works and "disk" doesn't.
    for (const Case& c : {Case{"DISK", 4},
                          {"4", 4},
                          {" +4x", 4},
                          {"92", 92},
                          {"SITE_DECOM", 92},
                          {"93", 0},
                          {"0", 0},
                          {"-4", 0},
                          {"disk", 0},
                          {"", 0},
                          {"99999999999", 0}}) {
        SCOPED_TRACE(c.type);
        const DumpRequest request = Request({{c.type}});
        EXPECT_EQ(request.queries.empty() ? 0 : request.queries[0].type, c.expected);
    }
    // One log capture spans the whole loop, so this counts the six cases that expect 0.
    EXPECT_EQ(log.Count("Unknown quilm query type "), 6);

    const std::string uuid = PexaUuidToText(Uuid(7));
    const DumpRequest request = Request({{"offset:5"},
                                         {"DISK", " " + uuid, "PEXA_UUID_SELF"},
                                         {"limit:x"},
                                         {"limit:-1x"},
                                         {"limit:99999999999"},
                                         {"Select:all"},
                                         {"NODE", "PEXA_UUID_NULL", uuid.substr(0, 33)},
                                         {"offset:2"},
                                         {"GZIP"}});
    EXPECT_TRUE(request.isGzip);
    // The later "offset:2" replaces "offset:5", and none of the limit items changes the default of
    // -1.
    EXPECT_EQ(request.offset, 2);
    EXPECT_EQ(request.limit, -1);
    EXPECT_EQ(log.Count("has no effect"), 3);
    ASSERT_EQ(request.queries.size(), 2u);
    EXPECT_EQ(request.queries[0].flags, 0x08);
    EXPECT_EQ(request.queries[0].uuid, Uuid(7));
    EXPECT_EQ(request.queries[0].owner, kThisHostUuid);
    EXPECT_EQ(request.queries[1].flags, 0x09) << "an invalid owner is ignored";
}

TEST_F(DirectoryDumpTest, ReturnsValidJsonForAnyPayload) {
    // The braces make this look like an object, but the backslash escapes the closing quote. The
    // text comes back intact only through two parses: one for the dump, and one for the content,
    // which is itself a quoted JSON string.
    Write(1, R"({"a": "\"})");
    Write(2, "line\nbreak \\ \"quoted\"");
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_SYMBOL, Uuid(3)), {0xff, 0xff});
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_SYMBOL, Uuid(4)));
    const auto result = boost::json::parse(Dump()).at("result").as_array();
    ASSERT_EQ(result.size(), 4u);
    // If the content isn't a JSON object, it is returned as a string.
    EXPECT_EQ(boost::json::parse(result[0].at("content").as_string()), R"({"a": "\"})");
    EXPECT_EQ(boost::json::parse(result[1].at("content").as_string()), "line\nbreak \\ \"quoted\"");
    EXPECT_EQ(result[2].at("content"), "");
    // The length comes from the entry's header, so it is 2 even though the two bytes couldn't be
    // converted.
    EXPECT_EQ(result[2].at("valueLen"), "2");
    EXPECT_EQ(result[3].at("content"), "");
    // Entry 4 has no payload, so it skips the conversion and logs nothing. The one message is from
    // entry 3.
    EXPECT_EQ(log.Count("Error encountered while converting entry"), 1);
}

TEST_F(DirectoryDumpTest, OnlyCountsEntriesBeyondItsMemoryLimit) {
    // Entry 40 is too large for the remaining memory. All later entries would fit, but must not be added.
    for (uint64_t number = 1; number <= 100; ++number) Write(number, std::string(number == 40 ? 15000 : 10, 'x'));
    const std::string text = Dump(20000);
    EXPECT_LE(text.size(), 20000u);
    const auto dump = boost::json::parse(text);
    EXPECT_EQ(dump.at("result").as_array().size(), 39u);
    EXPECT_EQ(dump.at("entriesReturned"), 39);
    // Entry 40 itself counts as left: 100 - 39 = 61. The numbers also rely on the walk reaching
    // the entries in the order in which they are numbered.
    EXPECT_EQ(dump.at("entriesLeft"), 61);
    EXPECT_EQ(dump.at("totalCount"), 100);
    EXPECT_EQ(log.Count("exceeds 20000 bytes limit, skip remaining entries"), 1);
}

}  // namespace
}  // namespace Hostsvc
