// The entries of the clusters' directories. Most of them are generated from the simulated host's state. The others were
// written by nodes, and are part of the state.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/simulated_host/directory/entry_store.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

struct ListedEntry {
    Quilm::Entry entry;
    /// The number of the last write, or 0 if the entry was generated. If an entry is written again with the same
    /// content, only this number changes.
    uint64_t writeNumber = 0;

    bool operator==(const ListedEntry& other) const;
};

/// Lists all directory entries that this host can see, in the order in which they must be written.
std::vector<ListedEntry> ListEntries(const Host& state);

/// Writes an entry on behalf of any node. If `byThisHost` is true, this host's next reboot deletes the entry.
void WriteEntry(Host& state, const PEXAUUID& cluster, const QUILMEntryHeader& header,
                const std::vector<uint8_t>& payload, bool byThisHost);
/// Writes a directory entry whose uuid and owner are both the node's uuid. The entry belongs to the first cluster that
/// this host is a node of. Throws PexaCtlException if there is no such cluster.
void WriteNodeEntry(Host& state, uint8_t type, const std::string& node, const std::vector<uint8_t>& payload,
                    bool byThisHost);
std::vector<uint8_t> GetPayload(const WrittenEntry& entry);
/// Returns false if there is no such entry.
bool DeleteEntry(Host& state, const PEXAUUID& cluster, const QUILMEntryHeader& header);

// The next functions access entries that this host owns, in the first cluster that it is a node of. The last two of
// them throw PexaCtlException if there is no such cluster.

/// Returns the written entry, or null if it was deleted or never written. Ignores generated entries.
const WrittenEntry* FindOwnEntry(const Host& state, uint8_t type, const std::string& uuid);
void WriteOwnEntry(Host& state, uint8_t type, const std::string& uuid, const std::vector<uint8_t>& payload);
/// Does nothing if there is no such entry.
void DeleteOwnEntry(Host& state, uint8_t type, const std::string& uuid);

/// Updates the directory for a node that is about to leave the cluster. Most of the node's entries remain, but are
/// marked as unhealthy. Its NODE and QUILM_MASTER entries are deleted, and entries about objects get another owner.
void LeaveEntriesBehind(Host& state, const Cluster& cluster, const std::string& node);
/// Reverses LeaveEntriesBehind() after the node has returned to the cluster: the entries that the node wrote become
/// healthy again, and its other entries are generated again.
void RestoreEntries(Host& state, const Cluster& cluster, const std::string& node);
/// Deletes each written entry whose generated counterpart has changed, appeared or disappeared since the entry was
/// written. Call this after each change of the state.
void DropOutdatedEntries(Host& state);

}  // namespace SimulatedHost
