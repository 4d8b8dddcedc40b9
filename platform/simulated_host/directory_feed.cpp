/*
 * Compares the host's state with what the previous Show() published and sends the directory just
 * the differences. Clusters are left before others are joined, entries are written before obsolete
 * ones are removed, and new clusters are marked ready last. _clusters and _entries remember the
 * published state for the next call.
 */
#include "platform/simulated_host/directory_feed.h"

#include <tuple>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"

namespace SimulatedHost {

void DirectoryFeed::Show(const Host& state) {
    Quilm::Directory& directory = Quilm::Directory::Get();
    std::map<PEXAUUID, uint32_t> clusters;
    std::vector<PEXAUUID> joined;
    for (const Cluster* cluster : ListClusters(state)) {
        PEXAUUID uuid{};
        PexaUuidFromText(cluster->uuid, uuid);
        clusters[uuid] = GetNodeType(state, *cluster);
        // A changed role counts as leaving and joining again, so the next loop also leaves such a
        // cluster.
        if (const auto known = _clusters.find(uuid); known == _clusters.end() || known->second != clusters[uuid]) {
            joined.push_back(uuid);
        }
    }
    for (const auto& [uuid, type] : _clusters) {
        const auto now = clusters.find(uuid);
        if (now != clusters.end() && now->second == type) continue;
        directory.LeaveCluster(uuid);
        // Forgetting these entries makes the comparison below write them all again if the cluster
        // is rejoined.
        std::erase_if(_entries, [&](const ListedEntry& listed) { return listed.entry.cluster == uuid; });
    }
    for (const PEXAUUID& uuid : joined) directory.JoinCluster(uuid, clusters[uuid], false);
    _clusters = std::move(clusters);

    const auto keyOf = [](const ListedEntry& listed) {
        const QUILMEntryHeader& header = listed.entry.header;
        return std::tuple(listed.entry.cluster, header.Type(), header.uuid, header.owner);
    };
    std::map<decltype(keyOf(_entries.front())), const ListedEntry*> before;
    // The pointers refer to _entries, so it can't be replaced before the deletions are done.
    // Entries that still exist are erased from `before`, so the obsolete ones remain.
    for (const ListedEntry& listed : _entries) before[keyOf(listed)] = &listed;
    std::vector<ListedEntry> entries = ListEntries(state);
    for (const ListedEntry& listed : entries) {
        const auto known = before.find(keyOf(listed));
        if (known == before.end() || *known->second != listed) {
            directory.WriteEntry(listed.entry.cluster, listed.entry.header, listed.entry.payload);
        }
        if (known != before.end()) before.erase(known);
    }
    for (auto listed = _entries.rbegin(); listed != _entries.rend(); ++listed) {
        if (before.contains(keyOf(*listed))) directory.RemoveEntry(listed->entry.cluster, listed->entry.header);
    }
    _entries = std::move(entries);
    for (const PEXAUUID& uuid : joined) directory.SetClusterReady(uuid, true);
}

}  // namespace SimulatedHost
