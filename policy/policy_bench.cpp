// Benchmark: measures how long it takes to replace all storage policies, compared with the smallest possible change:
// updating one row with SQLite. Both use the same settings for the journal and for writing to the disk.

#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"
#include "platform/runtime/testing/compare.h"
#include "policy/gavro_lib.h"

namespace {

constexpr int kPolicies = 100;
// An odd number of rounds gives the median a true middle: of 101 sorted values, the one at index
// 101 / 2 = 50 has 50 values on each side.
constexpr int kRounds = 101;
constexpr double kLimit = 5;

template <typename Work>
int64_t MicrosOf(Work work) {
    const int64_t start = Welmo::Clock::MonotonicMicros();
    work();
    return Welmo::Clock::MonotonicMicros() - start;
}

// Takes a copy, because nth_element() reorders the values. It puts only the middle value in its
// place, which is all this needs. The vector must not be empty.
int64_t Median(std::vector<int64_t> values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
}

std::vector<TekuGavro::GavroPolicyInfo> MakePolicies() {
    std::vector<TekuGavro::GavroPolicyInfo> policies;
    for (int i = 0; i < kPolicies; ++i) {
        const std::string number = std::to_string(i);
        const std::string blob = "((\"hostFailuresToTolerate\" i1) (\"stripeWidth\" i" + number + "))";
        // For i = 7, the blob ends with a stripe width of i7, and the ID ends with 100000000007.
        // Counting from 100'000'000'000 keeps the last group of the ID at twelve digits without
        // padding.
        policies.push_back({{{blob, "PEXA"}, {blob, "volumes"}},
                            "Storage policy " + number,
                            "aa6d5a82-1c88-45da-85d3-" + std::to_string(100'000'000'000 + i),
                            "Mirrored, for databases",
                            i});
    }
    return policies;
}

// Runs all statements in `sql`. Exits if one fails, because a failed statement would make the
// measured time meaningless.
void Run(sqlite3* database, const char* sql) {
    if (sqlite3_exec(database, sql, nullptr, nullptr, nullptr) == SQLITE_OK) return;
    std::fprintf(stderr, "%s: %s\n", sql, sqlite3_errmsg(database));
    std::exit(1);
}

}  // namespace

int main() {
    // The files must be on a disk. The build folder usually is, but /tmp may be in memory.
    const std::filesystem::path root = std::filesystem::absolute("policy_bench." + std::to_string(getpid()));
    std::filesystem::create_directories(root);
    Welmo::System::SetRootPrefix(root);

    sqlite3* database = nullptr;
    sqlite3_open((root / "one_row.db").c_str(), &database);
    Run(database,
        "PRAGMA journal_mode = TRUNCATE; PRAGMA synchronous = FULL;"
        "CREATE TABLE numbers (number INTEGER); INSERT INTO numbers VALUES (0)");

    const auto policies = MakePolicies();
    std::vector<int64_t> pushes;
    std::vector<int64_t> rows;
    // The two kinds of work take turns, so that a change in the load on the disk affects both
    // medians.
    for (int i = 0; i < kRounds; ++i) {
        pushes.push_back(MicrosOf([&] { TekuGavro::GavroLib::AddPolicyInfo(policies); }));
        // There is no explicit transaction, so SQLite commits each update on its own, and each
        // round includes the cost of a full commit.
        rows.push_back(MicrosOf([&] { Run(database, "UPDATE numbers SET number = number + 1"); }));
    }
    sqlite3_close(database);
    std::filesystem::remove_all(root);

    const double times = static_cast<double>(Median(pushes)) / static_cast<double>(Median(rows));
    std::printf("replacing %d storage policies takes %.1f times as long as updating one row (at most %.0f)\n",
                kPolicies, times, kLimit);
    // A trial run returns 0 whatever the ratio is. Otherwise, medians of 900 and 300 microseconds
    // give 3.0 and pass, while 1800 and 300 give 6.0 and fail.
    return Welmo::Test::IsTrialRun() || times <= kLimit ? 0 : 1;
}
