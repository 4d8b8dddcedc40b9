#include <gtest/gtest.h>

#include <limits>

#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"

namespace Welmo::System {
namespace {

TEST(DateTime, WritesAndReadsIsoText) {
    struct Case {
        DateTime time;
        const char* text;
    };
    for (const Case& c : {
             Case{DateTime(), "1970-01-01T00:00:00Z"},
             Case{DateTime(951'782'400'000'000), "2000-02-29T00:00:00Z"},
             Case{DateTime(1'709'251'199'999'999), "2024-02-29T23:59:59.999999Z"},
             Case{DateTime(-1), "1969-12-31T23:59:59.999999Z"},
             Case{DateTime(0, 14 * 60), "1970-01-01T14:00:00+14:00"},
             Case{DateTime(250, -90), "1969-12-31T22:30:00.000250-01:30"},
             Case{DateTime(-62'167'219'200'000'000), "0000-01-01T00:00:00Z"},
             Case{DateTime(std::numeric_limits<int64_t>::max()), "294247-01-10T04:00:54.775807Z"},
             Case{DateTime(std::numeric_limits<int64_t>::min()), "-290308-12-21T19:59:05.224192Z"},
         }) {
        EXPECT_EQ(c.time.ToString(), c.text);
        EXPECT_EQ(DateTime(c.text).GetUtcTime(), c.time.GetUtcTime()) << c.text;
        EXPECT_EQ(DateTime(c.text).GetOffsetMinutes(), c.time.GetOffsetMinutes()) << c.text;
    }
    EXPECT_EQ(DateTime("2024-05-01T08:30:00.12").GetUtcTime(), DateTime("2024-05-01T08:30:00.1200009Z").GetUtcTime());
}

TEST(DateTime, RejectsMalformedTexts) {
    for (const char* text :
         {"", "yesterday", "2024-05-01", "2024-02-30T00:00:00Z", "2023-02-29T00:00:00Z", "2024-13-01T00:00:00Z",
          "2024-00-01T00:00:00Z", "2024-01-00T00:00:00Z", "2024-01-01T24:00:00Z", "2024-01-01T00:60:00Z",
          "2024-01-01T00:00:00.Z", "2024-01-01T00:00:00+15:00", "2024-01-01T00:00:00Zulu", "2024-01-01 00:00:00Z",
          "24-01-01T00:00:00Z", "294247-01-10T04:00:54.775808Z", "-290308-12-21T19:59:05.224191Z",
          "99999999999999999999-01-01T00:00:00Z"}) {
        EXPECT_THROW((void)DateTime(text), Exception) << text;
    }
}

}  // namespace
}  // namespace Welmo::System
