/*
 * Counts how long events took to handle, in histograms by entry type and event status, and prints
 * them as a table. A timer object measures the time between its construction and destruction and
 * hands it to the statistics, which increment one counter. The position of an item in the two name
 * tables is also its index in the counters, so the tables and the array sizes must agree.
 */
#include "provider/capacity/update_statistics.h"

#include <algorithm>
#include <cstdio>

#include "platform/directory/entry.h"
#include "platform/runtime/clock.h"

namespace PexaCapacity {

namespace {

struct Slot {
    uint8_t entryType;
    const char* name;
};
// The entry types of the histograms, and their names in the log. All other entry types are counted as the first one.
constexpr Slot kSlots[] = {{QUILM_TYPE_DISK, "disk"},
                           {QUILM_TYPE_DISK_STATUS, "diskStatus"},
                           {QUILM_TYPE_DISK_USAGE, "diskUsage"},
                           {QUILM_TYPE_HEALTH_STATUS, "healthStatus"},
                           {QUILM_TYPE_NODE, "node"},
                           {QUILM_TYPE_NODE_DECOM_STATE, "nodeDecomState"}};

struct Outcome {
    KELM_ReturnStatus status;
    const char* name;
};
constexpr Outcome kOutcomeNames[] = {{KELM_OK, "ok"}, {KELM_NOT_FOUND, "not found"}, {KELM_EOVERFLOW, "eoverflow"}};

// Returns the index of the first item whose member equals `value`, or 0 if there is none, so the
// result is a valid array index for any input.
template <class Item, size_t count, class Value>
size_t Find(const Item (&items)[count], Value Item::* member, int64_t value) {
    const auto* found = std::ranges::find_if(items, [&](const Item& item) { return item.*member == value; });
    return found == std::end(items) ? 0 : static_cast<size_t>(found - items);
}

template <class... Arguments>
void Append(std::string& text, const char* format, Arguments... arguments) {
    char buffer[64];
    std::snprintf(buffer, sizeof buffer, format, arguments...);
    text += buffer;
}

}  // namespace

void UpdateStatistics::RecordUpdateLatency(uint8_t entryType, KELM_ReturnStatus status, int64_t micros) {
    // Ends at kBounds at the latest, the index of the extra bucket for long times: 5 s is 50000
    // units, above the highest limit of 16384, and lands in bucket 15.
    size_t bucket = 0;
    while (bucket < kBounds && micros / 100 > int64_t{1} << bucket) ++bucket;
    ++_counts[Find(kSlots, &Slot::entryType, entryType)][Find(kOutcomeNames, &Outcome::status, status)][bucket];
}

std::string UpdateStatistics::Print() const {
    std::string text;
    // The 40 columns match the two names of 20 columns each that start the rows below.
    Append(text, "\n%-40s", "QuilmUpdateHistoBuckets(100us)");
    for (size_t i = 0; i < kBounds; ++i) Append(text, "<%-9u", 1U << i);
    Append(text, "<%-9s\n", "infinite");
    for (size_t type = 0; type < kTypes; ++type) {
        for (size_t outcome = 0; outcome < kOutcomes; ++outcome) {
            const auto& counts = _counts[type][outcome];
            if (std::ranges::none_of(counts, [](const auto& count) { return count != 0; })) continue;
            Append(text, "%-20s", kSlots[type].name);
            Append(text, "%-20s", kOutcomeNames[outcome].name);
            for (const auto& count : counts) Append(text, "%-10u", count.load());
            text += '\n';
        }
    }
    return text;
}

QuilmUpdateTimer::QuilmUpdateTimer(UpdateStatistics& statistics, uint8_t entryType, KELM_ReturnStatus status)
    : _statistics(statistics), _entryType(entryType), _status(status), _start(Welmo::Clock::MonotonicMicros()) {}

// Runs on every way out of the enclosing scope, including an exception, so failed handling is
// measured too.
QuilmUpdateTimer::~QuilmUpdateTimer() {
    _statistics.RecordUpdateLatency(_entryType, _status, Welmo::Clock::MonotonicMicros() - _start);
}

}  // namespace PexaCapacity
