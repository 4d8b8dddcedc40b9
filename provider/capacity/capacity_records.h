// Arithmetic on the records in which hosts and clusters publish their capacity. These records consist only of 64-bit
// numbers.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <string>

#include "platform/directory/payload_records.h"

namespace PexaCapacity {

template <class Record>
using Values = std::array<uint64_t, sizeof(Record) / sizeof(uint64_t)>;

template <class Record>
Values<Record> GetValues(const Record& record) {
    return std::bit_cast<Values<Record>>(record);
}

/// Adds `after - before` to each number in `total`. The unsigned numbers wrap around, so the total is correct even if a
/// number has decreased.
template <class Total, class Record>
void AddDifference(Total& total, const Record& before, const Record& after) {
    static_assert(sizeof(Total) == sizeof(Record));
    Values<Total> values = GetValues(total);
    const Values<Record> old = GetValues(before);
    const Values<Record> now = GetValues(after);
    for (size_t i = 0; i < values.size(); ++i) values[i] += now[i] - old[i];
    total = std::bit_cast<Total>(values);
}

/// Returns the record's numbers as text, for example "1 2 3".
template <class Record>
std::string ToText(const Record& record) {
    std::string text;
    for (const uint64_t value : GetValues(record)) text += (text.empty() ? "" : " ") + std::to_string(value);
    return text;
}

}  // namespace PexaCapacity
