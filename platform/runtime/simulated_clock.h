// A simulated clock for tests, which can let hours pass within milliseconds.
#pragma once

#include <cstdint>
#include <memory>

namespace Welmo::Test {

/// Replaces the real clock while this object exists. During that time, threads run one at a time, and events happen in
/// the same order in every run:
/// - The thread that created the clock runs until it waits.
/// - Then the other threads run, in the order in which they became ready.
/// - When all threads wait, the time jumps to the next deadline.
///
/// Tests can therefore simply call an operation that blocks. Whatever has to happen during that call must be scheduled
/// before it.
///
/// The process aborts with a list of all threads, their work and what they wait for
/// - if no thread makes progress for 10 s of real time. The usual cause is a thread that holds a standard mutex while
///   it waits in the runtime, or a wait outside the runtime that has no ExternalWait.
/// - if the thread that created the clock waits for more than 24 simulated hours. Calls of Advance() may take longer.
class SimulatedClock {
public:
    /// 2024-01-01 00:00 UTC
    static constexpr int64_t kDefaultStart = 1'704'067'200'000'000;
    static constexpr int64_t kTimeout = 10'000'000;

    explicit SimulatedClock(int64_t startUtcMicros = kDefaultStart, int64_t timeoutMicros = kTimeout);
    /// Switches back to the real clock. Waits in progress continue on the real clock for their remaining time.
    ~SimulatedClock();
    SimulatedClock(const SimulatedClock&) = delete;
    SimulatedClock& operator=(const SimulatedClock&) = delete;

    /// Runs the other threads until all of them wait. The time doesn't advance.
    static void Settle() { Advance(0); }
    /// Advances the time by `micros` microseconds, and runs everything that is due in that time, in the order of the
    /// deadlines. This includes deadlines that are set during the call. Throws InvalidStateException if no simulated
    /// clock exists.
    static void Advance(int64_t micros);

    static bool IsInstalled();

private:
    struct Watch;
    std::unique_ptr<Watch> _watch;
};

}  // namespace Welmo::Test
