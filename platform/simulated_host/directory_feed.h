// Shows the simulated host's clusters in this process's directory.
#pragma once

#include <map>
#include <vector>

#include "platform/simulated_host/entries.h"

namespace SimulatedHost {

/// There is one in a process that has a directory. Its owner calls it with one state after the other.
class DirectoryFeed {
public:
    /// Brings the directory in line: clusters that went, entries that are new or changed, in their order, those that
    /// went, in the reverse order. New clusters are ready once their entries stand.
    void Show(const Host& state);

private:
    std::map<PEXAUUID, uint32_t> _clusters;  // and this host's part in each
    std::vector<ListedEntry> _entries;
};

}  // namespace SimulatedHost
