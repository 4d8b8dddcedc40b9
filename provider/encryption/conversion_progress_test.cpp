/*
 * Checks how DecideConversionStep() turns the progress of several hosts into a percentage, a quiet
 * period, an object check or an end of the conversion. Decide() builds the inputs from short case
 * descriptions and renders the returned step as text, so that one table can compare whole
 * decisions as strings. Times in the cases are offsets in seconds from kStart, which is added on
 * the way in and subtracted again on the way out.
 */
#include "provider/encryption/conversion_progress.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Hostsvc {
namespace {

constexpr std::int64_t kStart = 1000;

struct Host {
    std::int64_t since;  // time of the host's last progress
    // Empty means that the host has published no progress.
    std::optional<QuilmHostEncrStateEntry> counts{};
};
// left and bytesLeft are separate measures. The case with 3 failures has left 0 but bytesLeft 9,
// and it counts as finished with 99 percent, although only 1 of 10 bytes is done.
Host Counts(std::int64_t since, std::uint64_t bytesDone, std::uint64_t bytesLeft, std::uint32_t left,
            std::uint32_t failed = 0) {
    return {since, QuilmHostEncrStateEntry{0, left, bytesDone, bytesLeft, failed, 0}};
}

constexpr int kNever = -1;

std::string Decide(const std::vector<Host>& given, const ConversionLimits& limits, int quietSince,
                   std::int64_t seconds) {
    HostConversions hosts;
    for (const Host& host : given) {
        const std::int64_t since = kStart + host.since;
        // The number of hosts added so far becomes words[0] of the id, so "silent 1" names the
        // second host of a case.
        hosts[PEXAUUID{{hosts.size(), 0}}] = {.counts = host.counts, .lastChange = since, .finishedSince = since};
    }
    ConversionTimes times{.start = kStart};
    if (quietSince != kNever) times.quietSince = kStart + quietSince;
    const ConversionStep step = DecideConversionStep(hosts, times, limits, kStart + seconds);
    std::string text = std::to_string(step.percent);
    if (step.quietSince) text += " quiet since " + std::to_string(*step.quietSince - kStart);
    if (step.action == ConversionStep::Action::CheckObjects) text += step.hasFailures ? ", failures" : ", check";
    // An end replaces the text collected so far, so these cases expect only the reason.
    if (step.action == ConversionStep::Action::End) {
        return step.silentHost ? "silent " + std::to_string(step.silentHost->words[0]) : "late";
    }
    return text;
}

TEST(ConversionStep, WaitsUntilAllHostsHaveFinishedOrATimeLimitHasPassed) {
    const ConversionLimits none;
    const ConversionLimits both{.total = 3600, .noUpdate = 600};
    struct Case {
        const char* name;
        std::vector<Host> hosts;
        ConversionLimits limits;
        int quietSince;
        std::int64_t seconds;
        std::string expected;
    };
    const std::vector<Host> finished = {Counts(5, 1, 0, 0), Counts(8, 0, 0, 0)};
    // The limits are tested on both sides. 309 - 10 = 299 s of quiet is too short for a check, 310
    // - 10 = 300 s is enough. With noUpdate 600, a last change at 101 is tolerated at 700, but one
    // at 100 is not. With total 3600, second 3600 still passes and 3601 is late. Percentages are
    // rounded down: 10 of 19 bytes give 52.
    for (const Case& c : {
             Case{"no host is known", {}, none, kNever, 9000, "0"},
             Case{"no host has published progress", {{0}, {0}}, none, kNever, 9000, "0"},
             Case{"half of the bytes", {Counts(9, 30, 10, 1), Counts(9, 20, 40, 2)}, none, 5, 10, "50"},
             Case{"one host has finished, the other has not started",
                  {Counts(9, 1, 0, 0), {9}},
                  none,
                  kNever,
                  9000,
                  "99"},
             Case{"all have finished", finished, none, kNever, 10, "99 quiet since 10"},
             Case{"quiet for 299 s", finished, none, 10, 309, "99 quiet since 10"},
             Case{"quiet for 300 s", finished, none, 10, 310, "99 quiet since 10, check"},
             Case{"a host has converted more objects", {Counts(200, 1, 0, 0)}, none, 10, 310, "99 quiet since 310"},
             Case{"an object could not be converted",
                  {Counts(5, 1, 9, 0, 3)},
                  none,
                  10,
                  310,
                  "99 quiet since 10, failures"},
             Case{"no progress for 599 s", {Counts(700, 1, 9, 1), Counts(101, 1, 9, 1)}, both, kNever, 700, "10"},
             Case{"no progress for 600 s", {Counts(700, 1, 9, 1), Counts(100, 1, 9, 1)}, both, kNever, 700, "silent 1"},
             Case{"a host never published progress", {{0}, Counts(500, 1, 9, 1)}, both, kNever, 600, "silent 0"},
             Case{"no progress from a finished host", {Counts(0, 9, 0, 0), Counts(900, 1, 9, 1)}, both, 5, 900, "52"},
             Case{"an hour has passed", {Counts(3590, 1, 9, 1)}, both, kNever, 3600, "10"},
             Case{"more than an hour has passed", {Counts(3590, 1, 9, 1)}, both, kNever, 3601, "late"},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Decide(c.hosts, c.limits, c.quietSince, c.seconds), c.expected);
    }
}

}  // namespace
}  // namespace Hostsvc
