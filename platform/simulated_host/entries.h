// The entries of the clusters' directories, as they follow from the simulated host's state.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/simulated_host/directory/entry_store.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

struct ListedEntry {
    Quilm::Entry entry;
    uint64_t writing = 0;  // of one that somebody wrote; written again, it is another entry of the same content

    bool operator==(const ListedEntry& other) const;
};

/// All entries that this host sees, in the order in which they are written.
std::vector<ListedEntry> ListEntries(const Host& state);

/// A node writes an entry, or deletes it. This host's own writings end with its next reboot.
void WriteEntry(Host& state, const PEXAUUID& cluster, const QUILMEntryHeader& header,
                const std::vector<uint8_t>& payload, bool byThisHost);
/// The same for its own entry of this type, in the host's first cluster. Throws PexaCtlException without one.
void WriteNodeEntry(Host& state, uint8_t type, const std::string& node, const std::vector<uint8_t>& payload,
                    bool byThisHost);
std::vector<uint8_t> GetPayload(const WrittenEntry& entry);
/// False: there is none.
bool DeleteEntry(Host& state, const PEXAUUID& cluster, const QUILMEntryHeader& header);

// What this host owns in its first cluster. The last two throw PexaCtlException when it is in none.

/// As somebody wrote it last; null for none.
const WrittenEntry* FindOwnEntry(const Host& state, uint8_t type, const std::string& uuid);
void WriteOwnEntry(Host& state, uint8_t type, const std::string& uuid, const std::vector<uint8_t>& payload);
/// Nothing when there is none.
void DeleteOwnEntry(Host& state, uint8_t type, const std::string& uuid);

/// A node leaves the cluster: what it owns stays, unhealthy, but that it is a member and leads. Objects get another
/// owner. Call it before.
void LeaveEntriesBehind(Host& state, const Cluster& cluster, const std::string& node);
/// It has come back: what it had written counts again, and the rest follows from the state.
void TakeEntriesBack(Host& state, const Cluster& cluster, const std::string& node);
/// Drops what was written over something that has changed since. After each change of the state.
void DropOutdatedEntries(Host& state);

}  // namespace SimulatedHost
