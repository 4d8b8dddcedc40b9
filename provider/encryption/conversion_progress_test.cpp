#include "provider/encryption/conversion_progress.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Hostsvc {
namespace {

constexpr std::int64_t kStart = 1000;

struct Host {
    std::int64_t since;  // its last change
    std::optional<QuilmHostEncrStateEntry> counts{};
};
Host Counts(std::int64_t since, std::uint64_t bytesDone, std::uint64_t bytesLeft, std::uint32_t left,
            std::uint32_t failed = 0) {
    return {since, QuilmHostEncrStateEntry{0, left, bytesDone, bytesLeft, failed, 0}};
}

std::string Decide(const std::vector<Host>& given, const ConversionLimits& limits, std::int64_t seconds) {
    HostConversions hosts;
    for (const Host& host : given) {
        hosts[PEXAUUID{{hosts.size(), 0}}] = {.counts = host.counts, .lastChange = kStart + host.since};
    }
    const ConversionStep step = DecideConversionStep(hosts, limits, kStart, kStart + seconds);
    std::string text = std::to_string(step.percent);
    if (step.action == ConversionStep::Action::CheckObjects) text += step.hasFailures ? " failures" : " check";
    if (step.action == ConversionStep::Action::End) {
        return step.silentHost ? "silent " + std::to_string(step.silentHost->words[0]) : "late";
    }
    return text;
}

TEST(ConversionStep, FollowsFromWhatTheHostsSay) {
    const ConversionLimits none;
    const ConversionLimits both{.total = 3600, .noUpdate = 600};
    struct Case {
        const char* name;
        std::vector<Host> hosts;
        ConversionLimits limits;
        std::int64_t seconds;
        std::string expected;
    };
    for (const Case& c : {
             Case{"nobody is known", {}, none, 9000, "0"},
             Case{"nobody has said anything", {{0}, {0}}, none, 9000, "0"},
             Case{"half of the bytes", {Counts(9, 30, 10, 1), Counts(9, 20, 40, 2)}, none, 10, "50"},
             Case{"one has finished, the other hasn't begun", {Counts(9, 1, 0, 0), {9}}, none, 9000, "99"},
             Case{"quiet for 299 s", {Counts(5, 1, 0, 0), Counts(10, 0, 0, 0)}, none, 309, "99"},
             Case{"quiet for 300 s", {Counts(5, 1, 0, 0), Counts(10, 0, 0, 0)}, none, 310, "99 check"},
             Case{"what failed counts as left", {Counts(5, 1, 0, 0), Counts(10, 1, 9, 0, 3)}, none, 310, "99 failures"},
             Case{"one hasn't got on for 599 s", {Counts(700, 1, 9, 1), Counts(101, 1, 9, 1)}, both, 700, "10"},
             Case{"one hasn't got on for 600 s", {Counts(700, 1, 9, 1), Counts(100, 1, 9, 1)}, both, 700, "silent 1"},
             Case{"one never said anything", {{0}, Counts(500, 1, 9, 1)}, both, 600, "silent 0"},
             Case{"who has finished may be silent", {Counts(0, 9, 0, 0), Counts(900, 1, 9, 1)}, both, 900, "52"},
             Case{"an hour has passed", {Counts(3590, 1, 9, 1)}, both, 3600, "10"},
             Case{"more than an hour has passed", {Counts(3590, 1, 9, 1)}, both, 3601, "late"},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Decide(c.hosts, c.limits, c.seconds), c.expected);
    }
}

}  // namespace
}  // namespace Hostsvc
