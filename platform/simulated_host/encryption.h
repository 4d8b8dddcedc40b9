// Manages the keys with which the simulated host's data is encrypted. The encryption itself is only simulated: any text
// can be a data key, and the id of the key-encryption key (KEK) is enough to unwrap a data key. The functions change
// only the state that they are given.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Wraps a data key with the KEK that has this id.
std::string WrapKey(const std::string& kekId, const std::string& dataKey);
/// Returns the verifier of a key. The verifier is stored with the encryption settings, so that the key can be checked
/// later. `key` is a data key or the id of a KEK. Returns an empty string if `key` is empty.
std::string MakeVerifier(const std::string& key);
/// Returns the id under which a KEK is kept in the key cache, or an empty string for the all-zero KEK. Data keys are
/// cached under their own ids.
std::string GetCacheId(const std::string& cluster, const std::string& kekId);

// On failure, the next functions throw PexaCtlException. The simulated key servers can return any key, but only if they
// are configured and reachable.

/// Throws if this cluster of key servers isn't configured or can't be reached, unless the keys come from a cloud
/// provider. `key` names the needed key in the exception's message.
void RequireKeyServers(const Host& state, const std::string& cluster, const std::string& key);
/// Adds the key with this id to the key cache if it is missing there. Data keys come from the host's encryption
/// settings, and all other keys from the key servers.
void LoadKey(Host& state, const std::string& id);
/// Adds the configured KEK to the key cache. Does nothing if no KEK is configured.
void LoadKek(Host& state);
/// Returns true if the encryption settings or a disk use the key with this cache id.
bool IsKeyNeeded(const Host& state, const std::string& id);
/// Unwraps and returns the configured data key with this id. If the key cache doesn't contain it, loads the configured
/// KEK first.
std::string UnwrapDataKey(Host& state, const std::string& id);

/// Replaces the encryption settings. Throws if the new keys are inconsistent, or if a data key is missing that an
/// object on this host still needs.
void Configure(Host& state, Encryption encryption);
/// Clears the encryption settings. If the host is in no cluster, its disks and objects become unencrypted. In a
/// cluster, throws if an object on this host still needs a data key, or if a disk is still encrypted and `changing` is
/// false. If `changing` is true, marks encryption as changing, and keeps the key servers and their certificates for the
/// disks that are still encrypted.
void ClearConfiguration(Host& state, bool changing);

/// Saves the certificates for the configured key servers, before certificates for other key servers replace them.
void SaveCerts(Encryption& encryption);
/// Restores the certificates that SaveCerts() saved. Call this if the change to other key servers was not completed.
void RestoreCerts(Encryption& encryption);

// The next two functions throw PexaStorageException if the disk's key is unavailable.

/// Gives a key to a disk that is being claimed, if encryption is enabled.
void EncryptNewDisk(Host& state, Disk& disk);
/// Loads the key of a disk that is about to be mounted. If the current key is available, switches the disk to it.
void UnlockDisk(Host& state, Disk& disk);

/// Switches all disks of the storage pool to the current data key. If encryption is disabled, the disks become
/// unencrypted.
void UpdateKeysOfPoolDisks(Host& state);
/// Switches the mounted, encrypted disks of these disk groups to the configured KEK. An empty list means all disk
/// groups. Returns false if an encrypted disk of any disk group still uses another KEK.
bool RewrapGroups(Host& state, const std::vector<std::string>& cacheDisks);

/// Returns true if the object isn't encrypted, or if the host has its data key. Without the key, no node can read the
/// object, because the simulated nodes share this host's keys.
bool HasDataKey(const Host& state, const Object& object);
/// Returns true if the object uses the current data key in its current generation.
bool UsesCurrentKey(const Host& state, const Object& object);
/// Returns the bits of the object's status word that describe its encryption.
uint32_t GetEncryptionBits(const Host& state, const Object& object);

}  // namespace SimulatedHost
