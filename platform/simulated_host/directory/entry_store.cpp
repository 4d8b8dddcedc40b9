/*
 * Stores entries under increasing numbers that record the order of their creation, and finds them
 * by walking these numbers. `_numbers` maps an entry's identity to its number, `_entries` owns the
 * entry under that number, and `_byType` points to the same entries by type. Writes and removals
 * must keep all three in step. A walk remembers just the last number it returned, so it survives
 * changes between its steps.
 */
#include "platform/simulated_host/directory/entry_store.h"

#include <boost/uuid/detail/md5.hpp>
#include <cstring>

namespace Quilm {

namespace {

// Covers the revision and the payload, so both must be final before this call.
void SetDigest(Entry& entry) {
    boost::uuids::detail::md5 md5;
    md5.process_bytes(&entry.header.revision, sizeof entry.header.revision);
    if (!entry.payload.empty()) md5.process_bytes(entry.payload.data(), entry.payload.size());
    boost::uuids::detail::md5::digest_type digest;
    md5.get_digest(digest);
    static_assert(sizeof digest == sizeof entry.header.md5sum);
    std::memcpy(entry.header.md5sum, digest, sizeof digest);
}

}  // namespace

Selection::Selection(const QuilmQuery& query, const std::optional<PEXAUUID>& cluster, const PEXAUUID& self)
    : cluster(cluster), revision(query.revision) {
    // Queries may use kThisHostUuid as a placeholder, but entries are compared by real uuids.
    const auto real = [&](const PEXAUUID& uuid) { return uuid == kThisHostUuid ? self : uuid; };
    if ((query.flags & QuilmQuery::kAnyOwner) == 0) owner = real(query.owner);
    if ((query.flags & QuilmQuery::kAnyUuid) == 0) uuid = real(query.uuid);
    // Drops the top bit, so 0x83 selects type 3. The result also serves as an index into
    // `_byType`.
    if ((query.flags & QuilmQuery::kAnyType) == 0) type = query.type & 0x7f;
}

bool Selection::Matches(const PEXAUUID& entryCluster, const QUILMEntryHeader& header) const {
    return (!type || *type == header.Type()) && (!uuid || *uuid == header.uuid) && (!owner || *owner == header.owner) &&
           (!cluster || *cluster == entryCluster) && (revision == 0 || revision == header.revision);
}

// The uuid must come first, since Next() relies on entries with the same uuid being adjacent.
// RemoveCluster() expects the cluster in the fourth place.
EntryStore::Key EntryStore::KeyOf(const PEXAUUID& cluster, const QUILMEntryHeader& header) {
    return {header.uuid, header.Type(), header.owner, cluster};
}

const Entry& EntryStore::Write(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload) {
    // An existing entry keeps its number and thus its place in walks. Only a new one uses up the
    // next number.
    const auto [place, isNew] = _numbers.try_emplace(KeyOf(cluster, header), _lastNumber + 1);
    if (isNew) ++_lastNumber;
    Entry& entry = _entries[place->second];
    // Must be read before the assignment below overwrites the old header. The caller's revision is
    // ignored.
    const uint64_t revision = isNew ? 0 : entry.header.revision + 1;
    entry = {cluster, header, std::move(payload)};
    entry.header.revision = revision;
    entry.header.payloadLength = static_cast<uint32_t>(entry.payload.size());
    SetDigest(entry);
    if (isNew) _byType[header.Type()][place->second] = &entry;
    return entry;
}

std::optional<Entry> EntryStore::Remove(const PEXAUUID& cluster, const QUILMEntryHeader& header) {
    const auto place = _numbers.find(KeyOf(cluster, header));
    if (place == _numbers.end()) return std::nullopt;
    auto entry = _entries.extract(place->second);
    // The extracted node still holds the entry, so the pointer removed here never dangles.
    _byType[header.Type()].erase(place->second);
    _numbers.erase(place);
    return std::move(entry.mapped());
}

void EntryStore::RemoveCluster(const PEXAUUID& cluster) {
    // Must come first, because the predicate follows pointers into `_entries`.
    for (auto& entries : _byType) {
        std::erase_if(entries, [&](const auto& item) { return item.second->cluster == cluster; });
    }
    std::erase_if(_entries, [&](const auto& item) { return item.second.cluster == cluster; });
    std::erase_if(_numbers, [&](const auto& item) { return std::get<3>(item.first) == cluster; });
}

// Returns the matching entry with the lowest number above `number` and stores its number there. If
// there is none, it returns null and leaves `number` unchanged.
const Entry* EntryStore::Next(const Selection& selection, uint64_t& number) const {
    const Entry* found = nullptr;
    if (selection.uuid) {
        uint64_t next = UINT64_MAX;
        for (auto place = _numbers.lower_bound(Key{*selection.uuid, 0, {}, {}});
             place != _numbers.end() && std::get<0>(place->first) == *selection.uuid; ++place) {
            // Keys aren't sorted by number, so all entries with this uuid are checked for the
            // lowest one. With `number` 3 and candidates 8, 2 and 5, it takes 8, skips 2 and
            // settles on 5.
            if (place->second <= number || place->second >= next) continue;
            const Entry& entry = _entries.at(place->second);
            if (!selection.Matches(entry.cluster, entry.header)) continue;
            found = &entry;
            next = place->second;
        }
        if (found != nullptr) number = next;
        return found;
    }
    if (selection.type) {
        const auto& entries = _byType[*selection.type];
        for (auto place = entries.upper_bound(number); place != entries.end(); ++place) {
            if (!selection.Matches(place->second->cluster, place->second->header)) continue;
            number = place->first;
            return place->second;
        }
        return nullptr;
    }
    for (auto place = _entries.upper_bound(number); place != _entries.end(); ++place) {
        if (!selection.Matches(place->second.cluster, place->second.header)) continue;
        number = place->first;
        return &place->second;
    }
    return nullptr;
}

}  // namespace Quilm
