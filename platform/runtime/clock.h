// The process's one clock, and points in time.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace Welmo {

namespace System {
class Scheduler;
}

/// Every "now" and every delay. Real time, unless a Test::SimulatedClock is installed.
class Clock {
public:
    /// Microseconds since 1970-01-01 UTC. May jump when the host's time is set.
    static int64_t UtcMicros();
    /// Microseconds since some moment before the process began. Never goes back: for time spans.
    static int64_t MonotonicMicros();
    /// False, at once or early: the thread pool is shutting down, leave your loop.
    static bool Sleep(int64_t micros);

private:
    friend class System::Scheduler;
    static int64_t RealMonotonicMicros();
};

namespace System {

/// A point in time, and the offset of the zone in which it is written.
class DateTime {
public:
    DateTime() = default;
    explicit DateTime(int64_t utcMicros, int offsetMinutes = 0)
        : _utcMicros(utcMicros), _offsetMinutes(offsetMinutes) {}
    /// Reads what ToString writes, and any other ISO date and time: the fraction and the zone may be missing (UTC).
    /// Digits below a microsecond are dropped. Throws Exception on anything else.
    explicit DateTime(std::string_view text);

    int64_t GetUtcTime() const { return _utcMicros; }
    int GetOffsetMinutes() const { return _offsetMinutes; }

    /// "2024-05-01T08:30:00Z", "2024-05-01T10:30:00.000250+02:00".
    std::string ToString() const;

    /// By instant: the zone makes no difference.
    bool operator==(const DateTime& other) const { return _utcMicros == other._utcMicros; }
    std::strong_ordering operator<=>(const DateTime& other) const { return _utcMicros <=> other._utcMicros; }

private:
    int64_t _utcMicros = 0;
    int32_t _offsetMinutes = 0;
};
static_assert(sizeof(DateTime) == 16);

DateTime GetUtcDateTime();

}  // namespace System
}  // namespace Welmo
