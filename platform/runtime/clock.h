// The clock that the whole process uses, and a type for dates and times.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace Welmo {

namespace System {
class Scheduler;
}

/// Tells the current time, and lets threads sleep. All code uses this clock, so that tests can replace the real time
/// with a Test::SimulatedClock.
class Clock {
public:
    /// Returns the microseconds since 1970-01-01 00:00 UTC. The result may jump if the host's time is changed.
    static int64_t UtcMicros();
    /// Returns the microseconds since a fixed moment in the past. The result never decreases, so use it to measure time
    /// spans.
    static int64_t MonotonicMicros();
    /// Sleeps for the given time, and returns true. If a thread pool is shutting down or was shut down, stops sleeping
    /// and returns false. In that case, the caller must leave its loop.
    static bool Sleep(int64_t micros);

private:
    friend class System::Scheduler;
    static int64_t RealMonotonicMicros();
};

namespace System {

/// A point in time, with the time zone offset that ToString() uses.
class DateTime {
public:
    DateTime() = default;
    explicit DateTime(int64_t utcMicros, int offsetMinutes = 0)
        : _utcMicros(utcMicros), _offsetMinutes(offsetMinutes) {}
    /// Parses an ISO date and time, such as the results of ToString(). The fraction of a second may be missing, and its
    /// digits after the sixth are ignored. Without a time zone, the time is in UTC. Throws Exception if the text has
    /// another form.
    explicit DateTime(std::string_view text);

    int64_t GetUtcTime() const { return _utcMicros; }
    int GetOffsetMinutes() const { return _offsetMinutes; }

    /// Returns a string such as "2024-05-01T08:30:00Z" or "2024-05-01T10:30:00.000250+02:00".
    std::string ToString() const;

    /// Compares the points in time. The time zones make no difference.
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
