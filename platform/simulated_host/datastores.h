// The datastores that the simulated host mounts: those of its clusters, and others of clusters that it uses.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

struct Datastore {
    std::string uuid;
    std::string name;
    std::string cluster;
    std::string containerId;   // the uuid as two groups of 16 hexadecimal digits
    uint32_t personality = 0;  // of its cluster, as this host was told: 1 disk groups, 2 Krenn
    bool isDefault = false;    // its cluster's own, which has the cluster's uuid

    bool operator==(const Datastore&) const = default;
};

/// The default datastore of each cluster for which the host is a data node or a compute client, then the others.
std::vector<Datastore> ListDatastores(const Host& state);

// Changes. They throw PexaCtlException, and the state is then to be dropped.

/// The host becomes a client of the datastore's cluster.
void AddDatastore(Host& state, const MountedDatastore& datastore);
void RenameDatastore(Host& state, const std::string& uuid, const std::string& name);
/// Not a default one.
void RemoveDatastore(Host& state, const std::string& uuid);
/// All but the default ones.
void ClearDatastores(Host& state);

/// Makes /bvfs/volumes/NAME lead to "pexa:" and the container id, for each of these and for no other.
void ShowMountLinks(const std::vector<Datastore>& datastores);

}  // namespace SimulatedHost
