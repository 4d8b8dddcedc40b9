// The disks of the simulated host's storage pool, which stand alone. As in disks.h, functions without side effects.
#pragma once

#include <string>
#include <vector>

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

// These throw PexaStorageException with the disk's name. A lost disk is "pexa:" + its storage uuid.

/// Claims a free disk.
void AddToPool(Host& state, const std::string& name);
/// Mounts a disk of the pool that is there again, with its data.
void ReaddToPool(Host& state, const std::string& name);
/// Frees it; also a lost one.
void RemoveFromPool(Host& state, const std::string& name);
/// It stays unmounted until somebody adds it again.
void UnmountFromPool(Host& state, const std::string& name);

/// Of the disks of these storage uuids; 0 is the newest version.
void SetPoolFormat(Host& state, const std::vector<std::string>& uuids, int32_t version);

/// Not on purpose: the next claim takes them back.
void UnmountUnencryptedPoolDisks(Host& state);
/// Mounts what is there and nobody unmounted on purpose. False: a key can't be had.
bool MountPoolDisks(Host& state);

}  // namespace SimulatedHost
