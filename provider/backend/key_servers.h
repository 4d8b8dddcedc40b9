// Replaces the host's key servers, and finds out whether disk groups may still need the old ones.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "provider/backend/encryption.h"

namespace Pexasvc {

/// Configures the kernel with the key servers in the request, and then calls `change`, which can use them. Set
/// `replace` to true if they belong to a different cluster of key servers than the current ones. If the request
/// contains key servers, returns the ids of all other clusters of key servers that the host still knows.
///
/// If anything fails, restores the previous key servers, and throws PexaCtlException.
std::vector<std::string> ChangeKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel,
                                          const EncryptionUpdateSpec& wanted, bool replace,
                                          const std::function<void()>& change);

/// Returns the configured key servers, but not those that were replaced.
std::vector<HostCtl::Pexa::KmsInfo> ReadKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Returns the ids of the clusters of key servers that have the host's current keys. Normally, this is only the
/// configured cluster. While encryption is being turned off, none is configured, so this returns all that the kernel
/// knows.
std::vector<std::string> ListCurrentKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Returns the ids of the clusters of key servers that were replaced, but that the kernel still knows.
std::vector<std::string> ListOldKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Checks whether replaced key servers are still needed. If the kernel still knows any, first encrypts the keys of all
/// disk groups with the configured key-encryption key (KEK), as far as this is possible now. If this succeeds for all
/// groups, removes the replaced key servers. Otherwise, returns a message that names the key servers that may still be
/// needed, or an empty string if none are. Waits up to 5 s for other changes to the disks. Throws
/// PexaCtlException.
std::string FindNeedForOldKeyServers(PexaManagerImpl& backend, const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Checks whether the host can switch to this cluster of key servers while encryption is being turned off. During that
/// time, encrypted disk groups keep their keys, and need the key servers that have them. Returns the reason if
/// `cluster` doesn't have these keys. Returns an empty string if it has them, or if the host has no key servers or no
/// disk groups. Throws PexaCtlException.
std::string FindObstacleToNewKeyServers(const KelmCtl::Pexa::PexaInfo& info, const std::string& cluster);

}  // namespace Pexasvc
