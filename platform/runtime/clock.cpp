/*
 * Reads the time from the host's clocks or, while the scheduler is simulated, from the scheduler's
 * own counter. Simulated UTC time is that counter plus an offset, so both kinds of time advance
 * together. Sleeping is left to the scheduler in both cases.
 */
#include "platform/runtime/clock.h"

#include <chrono>

#include "platform/runtime/scheduler.h"

namespace Welmo {

using System::Scheduler;

int64_t Clock::UtcMicros() {
    if (Scheduler::IsSimulated()) return Scheduler::sNow + Scheduler::sUtcOffset;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
}

int64_t Clock::MonotonicMicros() { return Scheduler::IsSimulated() ? Scheduler::sNow.load() : RealMonotonicMicros(); }

int64_t Clock::RealMonotonicMicros() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(now).count() + Scheduler::sAdded;
}

bool Clock::Sleep(int64_t micros) { return Scheduler::Get().Sleep(micros); }

System::DateTime System::GetUtcDateTime() { return DateTime(Clock::UtcMicros()); }

}  // namespace Welmo
