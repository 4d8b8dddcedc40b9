// The datastores that the simulated host mounts: the default datastores of its clusters, and additional ones.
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
    uint32_t personality = 0;  // storage architecture of its cluster: 0 unknown, 1 disk groups, 2 storage pool (Krenn)
    bool isDefault = false;    // the default datastore of its cluster, which has the cluster's uuid

    bool operator==(const Datastore&) const = default;
};

/// Lists all mounted datastores. The list begins with the default datastores of the clusters for which the host is a
/// data node or a compute client.
std::vector<Datastore> ListDatastores(const Host& state);

// The next functions change the state. If one throws PexaCtlException, the state may be partly changed, so discard it.

/// Mounts a datastore. If another cluster serves the datastore, this host becomes a client of that cluster. An empty
/// `datastore.cluster` means the host's own cluster.
void AddDatastore(Host& state, const MountedDatastore& datastore);
void RenameDatastore(Host& state, const std::string& uuid, const std::string& name);
/// Unmounts a datastore. Throws if it is a default datastore.
void RemoveDatastore(Host& state, const std::string& uuid);
/// Unmounts all datastores except the default ones.
void ClearDatastores(Host& state);

/// Updates the symbolic links in /bvfs/volumes, so that there is exactly one for each of these datastores. A link has
/// the datastore's name, and its target is "pexa:" followed by the container id. File system errors are only logged.
void UpdateMountLinks(const std::vector<Datastore>& datastores);

}  // namespace SimulatedHost
