// Replaces the host's key servers.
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
/// If anything fails, restores the previous key servers, and throws PexaCtlException. `old` contains the ids of
/// clusters that were replaced earlier. They are kept in this case, even if the request contains one of them.
std::vector<std::string> ChangeKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel,
                                          const EncryptionUpdateSpec& wanted, bool replace,
                                          const std::vector<std::string>& old, const std::function<void()>& change);

/// Returns the configured key servers, but not those that were replaced.
std::vector<HostCtl::Pexa::KmsInfo> ReadKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Returns the ids of the clusters of key servers that were replaced, but that the kernel still lists. Some kernels
/// list only the configured ones.
std::vector<std::string> ListOldKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Checks whether the host can switch to this cluster of key servers while encryption is being turned off. During that
/// time, encrypted disk groups keep their keys, and need the key servers that have them. `current` contains the ids of
/// these key servers. Returns the reason if `cluster` isn't one of them. Returns an empty string if it is, or if the
/// host has no key servers or no disk groups. Throws PexaCtlException.
std::string FindObstacleToNewKeyServers(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& current,
                                        const std::string& cluster);

}  // namespace Pexasvc
