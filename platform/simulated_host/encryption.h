// The keys under which the simulated host's data lies. There is no cryptography: a data key is any text, and wrapping
// only keeps it from those who name another KEK. As in disks.h, functions without side effects.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

std::string WrapKey(const std::string& kekId, const std::string& dataKey);
/// Of a data key, or of a KEK by its id. Empty for an empty one.
std::string MakeVerifier(const std::string& key);
/// A KEK's id in the key cache, where a data key has its own. Empty for the all-zero one.
std::string GetCacheId(const std::string& cluster, const std::string& kekId);

// What follows throws PexaCtlException. Key servers have every key, if they are known and can be reached.

void RequireKeyServers(const Host& state, const std::string& cluster, const std::string& key);
/// Takes the key of this cache id from the key servers, or a data key from the configuration, unless it is there.
void LoadKey(Host& state, const std::string& id);
/// The configured one, if there is one.
void LoadKek(Host& state);
/// By a disk or the configuration.
bool IsKeyNeeded(const Host& state, const std::string& id);
/// The configured data key of this id. Loads the KEK for it.
std::string OpenDataKey(Host& state, const std::string& id);

/// The configuration from now on. Refused while an object here needs a data key that it doesn't have, and for keys that
/// don't fit together.
void Configure(Host& state, Encryption encryption);
/// Empties it. In a cluster this is refused while a disk is encrypted; when encryption is `changing`, and stays so, the
/// key servers stay known instead, with all that is needed to reach them. Outside, the disks and what is on them become
/// plain.
void ClearConfiguration(Host& state, bool changing);

/// Before certificates for other key servers take the place of those for the configured ones.
void KeepCerts(Encryption& encryption);
/// Whoever was to configure the others has ended before: the certificates for the configured ones are back.
void TakeCertsBack(Encryption& encryption);

// These refuse a disk whose key can't be had now.

void EncryptNewDisk(Host& state, Disk& disk);
/// Before it is mounted. Puts it under the present key too, if that is at hand.
void UnlockDisk(Host& state, Disk& disk);

/// Puts the disks of the storage pool under the present data key.
void StampPoolDisks(Host& state);
/// Puts the mounted disks of these groups, or of all, under the configured KEK. False: some disk is under another one.
bool RewrapGroups(Host& state, const std::vector<std::string>& cacheDisks);

/// Without its data key nobody can read an object.
bool HasDataKey(const Host& state, const Object& object);
/// The present data key and generation.
bool IsUnderPresentKey(const Host& state, const Object& object);
/// What the object's status says of its encryption.
uint32_t GetEncryptionBits(const Host& state, const Object& object);

}  // namespace SimulatedHost
