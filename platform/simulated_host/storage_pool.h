// Simulates the disks of the host's storage pool, which don't belong to disk groups. The functions change only the
// state that they are given. If one throws, discard that state.
#pragma once

#include <string>
#include <vector>

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

// On failure, the next functions throw PexaStorageException with the disk's name. A lost disk has the name "pexa:"
// followed by its storage uuid.

/// Claims a free disk for the storage pool.
void AddToPool(Host& state, const std::string& name);
/// Mounts a disk of the storage pool again, with its data.
void ReaddToPool(Host& state, const std::string& name);
/// Removes a disk from the storage pool, even if the disk is lost.
void RemoveFromPool(Host& state, const std::string& name);
/// Unmounts a disk until ReaddToPool() mounts it again.
void UnmountFromPool(Host& state, const std::string& name);

/// Sets the format version of the disks with these storage uuids. Version 0 means the newest version.
void SetPoolFormat(Host& state, const std::vector<std::string>& uuids, int32_t version);

/// Unmounts all pool disks that aren't encrypted. The next call of MountPoolDisks() mounts them again.
void UnmountUnencryptedPoolDisks(Host& state);
/// Mounts all pool disks that are present, except those that were unmounted on purpose. Returns false if a disk could
/// not be mounted because its key is unavailable.
bool MountPoolDisks(Host& state);

}  // namespace SimulatedHost
