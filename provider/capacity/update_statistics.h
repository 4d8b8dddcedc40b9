// How long the host's capacity tracker takes for the directory's updates.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

#include "platform/directory/kernel_status_codes.h"

namespace PexaCapacity {

/// Histograms by entry type and outcome. Counting takes no lock.
class UpdateStatistics {
public:
    void RecordUpdateLatency(uint8_t entryType, KELM_ReturnStatus status, int64_t micros);
    /// The histograms that have counted something, a line each, below the buckets' bounds.
    std::string Print() const;

private:
    static constexpr size_t kTypes = 6;
    static constexpr size_t kOutcomes = 3;
    static constexpr size_t kBounds = 15;  // powers of two, in units of 100 us; one bucket more for all above

    std::array<std::array<std::array<std::atomic<uint32_t>, kBounds + 1>, kOutcomes>, kTypes> _counts{};
};

/// Measures from its constructor to its destructor.
class QuilmUpdateTimer {
public:
    QuilmUpdateTimer(UpdateStatistics& statistics, uint8_t entryType, KELM_ReturnStatus status);
    ~QuilmUpdateTimer();
    QuilmUpdateTimer(const QuilmUpdateTimer&) = delete;
    QuilmUpdateTimer& operator=(const QuilmUpdateTimer&) = delete;

private:
    UpdateStatistics& _statistics;
    const uint8_t _entryType;
    const KELM_ReturnStatus _status;
    const int64_t _start;
};

}  // namespace PexaCapacity
