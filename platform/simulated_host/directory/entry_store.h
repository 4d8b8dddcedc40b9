#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <tuple>
#include <vector>

#include "platform/directory/entry.h"

namespace Quilm {

/// What a query or a subscription selects; what is unset may be anything. Two that select alike are equal.
struct Selection {
    Selection() = default;
    /// In one cluster, or in all. `self` takes the place of the marker for this host.
    Selection(const QuilmQuery& query, const std::optional<PEXAUUID>& cluster, const PEXAUUID& self);

    bool Matches(const PEXAUUID& entryCluster, const QUILMEntryHeader& header) const;
    bool operator==(const Selection&) const = default;

    std::optional<PEXAUUID> cluster, owner, uuid;
    std::optional<uint8_t> type;
    uint64_t revision = 0;
};

struct Entry {
    PEXAUUID cluster;
    QUILMEntryHeader header;
    std::vector<uint8_t> payload;
};

/// The entries of all clusters in the order of their creation. Has no lock of its own.
class EntryStore {
public:
    /// Creates the entry, or writes it anew with the next revision; the digest changes each time. The header gives
    /// uuid, owner, type byte, flags and minimum host version.
    const Entry& Write(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload);

    /// Takes the entry of the header's type, uuid and owner out. Nothing when there is none.
    std::optional<Entry> Remove(const PEXAUUID& cluster, const QUILMEntryHeader& header);
    void RemoveCluster(const PEXAUUID& cluster);

    /// The first match created after the one with this number, 0 for the very first; sets the number to the match's.
    /// Null at the end. So a walk goes on where it was, whatever happened to the entries since.
    const Entry* Next(const Selection& selection, uint64_t& number) const;

private:
    // Uuid first, so that all entries of an object, disk or node stand together.
    using Key = std::tuple<PEXAUUID, uint8_t, PEXAUUID, PEXAUUID>;
    static Key KeyOf(const PEXAUUID& cluster, const QUILMEntryHeader& header);

    static constexpr size_t kTypes = 128;

    std::map<uint64_t, Entry> _entries;
    std::array<std::map<uint64_t, const Entry*>, kTypes> _byType;
    std::map<Key, uint64_t> _numbers;
    uint64_t _lastNumber = 0;
};

}  // namespace Quilm
