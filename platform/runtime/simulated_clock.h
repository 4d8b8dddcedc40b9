// A clock that tests drive.
#pragma once

#include <cstdint>
#include <memory>

namespace Welmo::Test {

/// While it lives, one thread runs at a time and the order of events is the same in every run. The thread that made it
/// runs until it waits; then the others do, in the order in which they became ready. When all of them wait, time jumps
/// to the next deadline. A blocking operation is simply called: schedule before it what shall happen meanwhile.
///
/// The process ends with a list of all threads, their work and what they wait for
/// - when nothing moves for 10 s of real time: usually a standard lock is held over a wait of the runtime, or a wait
///   that the runtime cannot see lacks its ExternalWait,
/// - when the thread that made the clock has waited for more than 24 driven hours.
class SimulatedClock {
public:
    /// 2024-01-01 00:00 UTC.
    static constexpr int64_t kDefaultStart = 1'704'067'200'000'000;
    static constexpr int64_t kTimeout = 10'000'000;

    explicit SimulatedClock(int64_t startUtcMicros = kDefaultStart, int64_t timeoutMicros = kTimeout);
    /// The real clock goes on; threads that wait keep what is left of their time.
    ~SimulatedClock();
    SimulatedClock(const SimulatedClock&) = delete;
    SimulatedClock& operator=(const SimulatedClock&) = delete;

    /// Lets the others run until all of them wait. Time stands still.
    static void Settle() { Advance(0); }
    /// Lets that much time pass. All deadlines within it are served in their order, new ones too.
    static void Advance(int64_t micros);

    static bool IsInstalled();

private:
    struct Watch;
    std::unique_ptr<Watch> _watch;
};

}  // namespace Welmo::Test
