// Compares running times, for the programs behind "./dev bench".
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <vector>

#include "platform/runtime/clock.h"

namespace Welmo::Test {

struct Contender {
    const char* name;
    std::function<void()> run;
};

/// Both run in turn, many times over and mostly for less than the host lets a thread run, and of each counts what the
/// fastest quarter of its rounds took, so that other work on the machine hardly shows. Prints the ratio of these times
/// beside its bound. False when the bound is broken. Fewer rounds will do for what takes long.
inline bool Compare(const char* work, const Contender& ours, const Contender& other, double bound,
                    std::size_t minRounds = 51) {
    constexpr std::int64_t kBatchMicros = 200;
    constexpr std::int64_t kTotalMicros = 2'000'000;
    const auto time = [](const Contender& contender, int count) {
        const std::int64_t start = Clock::MonotonicMicros();
        for (int i = 0; i < count; i++) contender.run();
        return Clock::MonotonicMicros() - start;
    };
    struct Lane {
        const Contender& contender;
        int batch = 1;
        std::vector<double> micros = {};
    } lanes[] = {{ours}, {other}};
    for (Lane& lane : lanes) {
        while (time(lane.contender, lane.batch) < kBatchMicros) lane.batch *= 2;
    }
    const std::int64_t end = Clock::MonotonicMicros() + kTotalMicros;
    while (lanes[0].micros.size() < minRounds || Clock::MonotonicMicros() < end) {
        for (Lane& lane : lanes) {
            lane.micros.push_back(static_cast<double>(time(lane.contender, lane.batch)) / lane.batch);
        }
    }
    const auto quartile = [](std::vector<double>& values) {
        const auto place = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 4);
        std::ranges::nth_element(values, place);
        return *place;
    };
    const double mine = quartile(lanes[0].micros);
    const double theirs = quartile(lanes[1].micros);
    const bool isKept = mine <= bound * theirs;
    std::printf("%-44s %9.2f us | %-28s %9.2f us | %5.2f times, at most %g%s\n", work, mine, other.name, theirs,
                mine / theirs, bound, isKept ? "" : "  <-- BROKEN");
    std::fflush(stdout);
    return isKept;
}

}  // namespace Welmo::Test
