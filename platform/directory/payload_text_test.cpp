#include "platform/directory/payload_text.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/directory/expression.h"
#include "platform/directory/object_configuration.h"
#include "platform/directory/payload_codec.h"

namespace {

constexpr PEXAUUID kUuid{{1, 2}};

std::string ToText(std::string_view record, const std::vector<uint8_t>& payload) {
    std::string text;
    const auto status = AppendPayloadText(text, record, payload.data(), static_cast<uint32_t>(payload.size()));
    return status == KELM_OK ? text : "status " + std::to_string(status);
}

TEST(PayloadText, ConvertsEachKindOfPayloadToJson) {
    PEXAUUID uuids[] = {kUuid, {{3, 0}}};
    const std::string first = "\"01000000-0000-0000-0200-000000000000\"";
    const std::string second = "\"03000000-0000-0000-0000-000000000000\"";
    uint8_t bytes[] = {0x0a, 0xff};
    QuilmIpv6Address address{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff, 10, 0, 0, 1}};
    QuilmFSHostHealth health{};
    health.genId = UINT64_MAX;
    health.ipList = {1, &address};
    QuilmSlackSpaceResyncBytes resync{2, {{1, 2, 3}, {4, 5, 6}}};

    PexaDobmNode root{};
    root.objectClass = 11;
    PexaDobmNode copies{};
    copies.depth = 1;
    copies.type = DOBM_NODE_COPIES;
    PexaDobmNode copy = copies;
    copy.depth = 2;
    copy.uuid = kUuid;
    copy.suspended = {{0, 1}};

    const struct {
        const char* record;
        std::vector<uint8_t> payload;
        std::string text;
    } cases[] = {
        {"QuilmFSHealthEntry", MakePayload(health),
         R"({"genId":18446744073709551615,"version":0,"status":0,"caps":0,"ipList":["::ffff:10.0.0.1"],)"
         R"("hostVersion":null,"quennVersion":null,"diskFormatVersion":null})"},
        {"QuilmIPv4SubnetConfig", MakePayload(QuilmIPv4SubnetConfig{{{10, 0, 0, 0}}, {{255, 0, 0, 0}}, {}}),
         R"({"base":"10.0.0.0","mask":"255.0.0.0","broadcast":"0.0.0.0"})"},
        {"QuilmDiskIncoming", MakePayload(QuilmDiskIncoming{{2, uuids}}),
         R"({"components":[)" + first + ',' + second + "]}"},
        {"QuilmTestSymbol", MakePayload(QuilmTestSymbol{{2, bytes}}), R"({"value":"0aff"})"},
        {"QuilmWhatIfProgress", MakePayload(QuilmWhatIfProgress{0, true, 7}),
         R"({"errorCode":0,"resourceAdded":true,"progress":7})"},
        {"QuilmSlackSpaceResyncBytes", MakePayload(resync),
         R"({"numEntries":2,"entries":[{"intent":1,"objectsToSync":2,"bytesToSync":3},)"
         R"({"intent":4,"objectsToSync":5,"bytesToSync":6}]})"},
        // Contains attributes from PexaConfigurationPolicy and PexaConfigurationPolicyState, and an unknown one.
        {"KeyValueListStyle",
         ExpressionWriter()
             .List(5)
             .List(2)
             .Text("gavroProfileGenerationNumber")
             .Integer(UINT64_MAX)
             .List(2)
             .Text("CSN")
             .Integer(UINT64_MAX)
             .List(2)
             .Text("locality")
             .List(0)
             .List(2)
             .Text("affinity")
             .List(0)
             .List(2)
             .Text("new")
             .List(2)
             .Integer(1)
             .Uuid(kUuid)
             .Bytes(),
         R"({"gavroProfileGenerationNumber":-1,"CSN":18446744073709551615,"locality":null,"affinity":[],"new":[1,)" +
             first + "]}"},
        {"KeyValueListStyle", ExpressionWriter().List(0).Bytes(), "{}"},
        {"DobmStyle", MakeConfigurationPayload({root, copies, copy, copy}),
         R"({"objectClass":11,"children":[{"type":6,"children":[{"type":6,"uuid":)" + first +
             R"(,"suspended":[0,1],"children":[]},{"type":6,"uuid":)" + first +
             R"(,"suspended":[0,1],"children":[]}]}]})"},
        {"NULL", ExpressionWriter().List(3).Integer(1).List(0).List(1).Text("a").Bytes(), R"([1,[],["a"]])"},
        {"QuilmDpConsistencyGroup", ExpressionWriter().Uuid(kUuid).Bytes(), first},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ToText(c.record, c.payload), c.text);
        std::vector<uint8_t> damaged = c.payload;
        damaged.pop_back();
        EXPECT_EQ(ToText(c.record, damaged), "status " + std::to_string(KELM_BAD_PARAM)) << c.record;
    }
    const std::string refused = "status " + std::to_string(KELM_BAD_PARAM);
    EXPECT_EQ(ToText("KeyValueListStyle", ExpressionWriter().List(1).Text("a").Bytes()), refused);
    ExpressionWriter deep;
    for (int i = 0; i < 1'000'000; ++i) deep.List(1);
    EXPECT_EQ(ToText("NULL", deep.List(0).Bytes()), refused);
    EXPECT_TRUE(PexaExprScanner_IsValidExpr(deep.Bytes().data(), static_cast<uint32_t>(deep.Bytes().size())));
}

TEST(PayloadText, EscapesCharactersThatJsonDoesntAllow) {
    std::string name = "a\"b\\c\n\x01\x7f \xc3\xa9 \xff \xe2\x82 \xef\xbf\xbf";
    EXPECT_EQ(ToText("QuilmHostnameEntry", MakePayload(QuilmHostnameEntry{name.data()})),
              "{\"hostname\":\"a\\\"b\\\\c\\u000a\\u0001\x7f \xc3\xa9 \\ufffd \\ufffd\\ufffd \\ufffd\\ufffd\\ufffd\"}");
}

TEST(PayloadText, WritesTheTextOnlyIfItFitsIntoTheBuffer) {
    const std::vector<uint8_t> payload = MakePayload(QuilmNodeFitness{7});
    const std::string expected = R"({"fitness":7})";
    std::string text(expected.size() + 1, '?');
    const auto convert = [&](size_t capacity) {
        auto size = static_cast<uint32_t>(capacity);
        return PexaExprConv_BinToText(payload.data(), static_cast<uint32_t>(payload.size()), 1, text.data(), &size,
                                      QuilmPayloadSchemaTable, "QuilmNodeFitnessEntry", 1);
    };
    EXPECT_EQ(convert(expected.size()), KELM_BUFFER_TOO_SMALL);
    EXPECT_EQ(text, std::string(text.size(), '?'));
    EXPECT_EQ(convert(text.size()), KELM_OK);
    EXPECT_STREQ(text.c_str(), expected.c_str());
}

}  // namespace
