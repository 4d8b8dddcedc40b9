// Compares the speed of two functions, for the benchmarks that "./dev bench" runs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <vector>

#include "platform/runtime/clock.h"

namespace Welmo::Test {

struct Candidate {
    const char* name;
    std::function<void()> run;
};

/// Returns true if the environment variable BENCH_ONCE is set. Benchmarks then run as briefly as possible and accept
/// all results. This shows only that they work.
inline bool IsTrialRun() { return std::getenv("BENCH_ONCE") != nullptr; }

/// Measures how long `ours` takes compared to `other`, and prints the result. Returns false if `ours` takes more than
/// `bound` times as long.
///
/// Both functions run alternately, in batches of about 200 us, for at least 2 s and at least `minRounds` rounds. The
/// result compares the lower quartiles of their times, which other programs on the machine hardly affect. Use a lower
/// `minRounds` for slow functions.
inline bool Compare(const char* work, const Candidate& ours, const Candidate& other, double bound,
                    std::size_t minRounds = 51) {
    constexpr std::int64_t kBatchMicros = 200;
    const std::int64_t totalMicros = IsTrialRun() ? 0 : 2'000'000;
    if (IsTrialRun()) minRounds = 1;
    const auto time = [](const Candidate& candidate, int count) {
        const std::int64_t start = Clock::MonotonicMicros();
        for (int i = 0; i < count; i++) candidate.run();
        return Clock::MonotonicMicros() - start;
    };
    struct Series {
        const Candidate& candidate;
        int batch = 1;
        std::vector<double> micros = {};
    } allSeries[] = {{ours}, {other}};
    for (Series& series : allSeries) {
        while (time(series.candidate, series.batch) < kBatchMicros) series.batch *= 2;
    }
    const std::int64_t end = Clock::MonotonicMicros() + totalMicros;
    while (allSeries[0].micros.size() < minRounds || Clock::MonotonicMicros() < end) {
        for (Series& series : allSeries) {
            series.micros.push_back(static_cast<double>(time(series.candidate, series.batch)) / series.batch);
        }
    }
    const auto quartile = [](std::vector<double>& values) {
        const auto place = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 4);
        std::ranges::nth_element(values, place);
        return *place;
    };
    const double mine = quartile(allSeries[0].micros);
    const double theirs = quartile(allSeries[1].micros);
    const bool isWithinBound = IsTrialRun() || mine <= bound * theirs;
    std::printf("%-44s %9.2f us | %-28s %9.2f us | %5.2f times, at most %.2g%s\n", work, mine, other.name, theirs,
                mine / theirs, bound, isWithinBound ? "" : "  <-- BROKEN");
    std::fflush(stdout);
    return isWithinBound;
}

}  // namespace Welmo::Test
