// Measures how long the host's capacity tracker takes to handle events of the cluster directory.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

#include "platform/directory/kernel_status_codes.h"

namespace PexaCapacity {

/// Histograms of the times that the tracker took to handle events. There is one histogram for each combination of entry
/// type and event status. Recording a time takes no lock.
class UpdateStatistics {
public:
    void RecordUpdateLatency(uint8_t entryType, KELM_ReturnStatus status, int64_t micros);
    /// Returns a table of all histograms that aren't empty. The first line contains the upper limits of the buckets,
    /// and each further line contains one histogram.
    std::string Print() const;

private:
    static constexpr size_t kTypes = 6;
    static constexpr size_t kOutcomes = 3;
    /// The number of buckets that have an upper limit. These limits are powers of two, in units of 100 us. One more
    /// bucket counts all longer times.
    static constexpr size_t kBounds = 15;

    std::array<std::array<std::array<std::atomic<uint32_t>, kBounds + 1>, kOutcomes>, kTypes> _counts{};
};

/// Measures the time from its construction to its destruction, and records it in the statistics.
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
