#pragma once

#include <map>
#include <vector>

#include "platform/simulated_host/entries.h"

namespace SimulatedHost {

/// Publishes the simulated host's clusters and their entries in the simulated cluster directory. A process must not
/// have more than one DirectoryFeed. Not thread-safe.
class DirectoryFeed {
public:
    /// Updates the directory to match the state: leaves and joins clusters, writes new and changed entries in the order
    /// of ListEntries(), and deletes obsolete entries in reverse order. A new cluster becomes ready after all its
    /// entries have been written.
    void Show(const Host& state);

private:
    std::map<PEXAUUID, uint32_t> _clusters;  // this host's role in each cluster, by the cluster's uuid
    std::vector<ListedEntry> _entries;
};

}  // namespace SimulatedHost
