// Publishes the simulated host's clusters and their entries in this process's directory.
#pragma once

#include <map>
#include <vector>

#include "platform/simulated_host/entries.h"

namespace SimulatedHost {

/// Keeps this process's directory up to date. A process must not have more than one DirectoryFeed. It isn't
/// thread-safe.
class DirectoryFeed {
public:
    /// Updates the directory to match the state. Leaves and joins clusters, then writes new and changed entries in
    /// their order, then deletes obsolete entries in reverse order. A new cluster becomes ready when all its entries
    /// have been written.
    void Show(const Host& state);

private:
    std::map<PEXAUUID, uint32_t> _clusters;  // this host's role in each cluster, by the cluster's uuid
    std::vector<ListedEntry> _entries;
};

}  // namespace SimulatedHost
