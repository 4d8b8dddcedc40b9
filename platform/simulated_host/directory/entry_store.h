#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <tuple>
#include <vector>

#include "platform/directory/entry.h"

namespace Quilm {

/// A filter for directory entries, made from a query or a subscription. Fields without a value match every entry, and
/// so does revision 0.
struct Selection {
    Selection() = default;
    /// Creates the filter for `query`. If `cluster` has no value, entries of all clusters match. `self` is this host's
    /// uuid, which replaces the placeholder kThisHostUuid in the query.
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

/// Stores the directory entries of all clusters in the order of their creation. Not thread-safe.
class EntryStore {
public:
    /// Creates an entry, or replaces an existing one and increments its revision. Every write changes the entry's
    /// digest. `header` contains the uuid, owner, type, flags and minimum host version; its other fields are ignored.
    const Entry& Write(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload);

    /// Removes the entry that has the type, uuid and owner in `header`, and returns it. Returns no value if the entry
    /// doesn't exist.
    std::optional<Entry> Remove(const PEXAUUID& cluster, const QUILMEntryHeader& header);
    void RemoveCluster(const PEXAUUID& cluster);

    /// Returns the next matching entry in the order of creation, or null at the end. `number` is 0 for the first call.
    /// Each call sets it to the number of the returned entry, and the next call continues there, even if entries were
    /// created or deleted in the meantime.
    const Entry* Next(const Selection& selection, uint64_t& number) const;

private:
    // The uuid comes first, so that the map keeps all entries of an object, disk or node next to each other.
    using Key = std::tuple<PEXAUUID, uint8_t, PEXAUUID, PEXAUUID>;
    static Key KeyOf(const PEXAUUID& cluster, const QUILMEntryHeader& header);

    static constexpr size_t kTypes = 128;

    std::map<uint64_t, Entry> _entries;
    std::array<std::map<uint64_t, const Entry*>, kTypes> _byType;
    std::map<Key, uint64_t> _numbers;
    uint64_t _lastNumber = 0;
};

}  // namespace Quilm
