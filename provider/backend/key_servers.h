// The change to other key servers, and what still needs the former ones.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "provider/backend/encryption.h"

namespace Pexasvc {

/// Tells the kernel of the key servers in the request, then makes the change that needs them. Returns the other
/// clusters of them that the host still knows, if the request names any. Throws PexaCtlException; the kernel then
/// reaches its key servers as before.
std::vector<std::string> ChangeKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel,
                                          const EncryptionUpdateSpec& wanted, bool replace,
                                          const std::function<void()>& change);

/// The clusters of key servers that were replaced, and that the kernel still knows.
std::vector<std::string> ListOldKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Puts the disk groups under the configured KEK, as far as that can be done now. Returns which replaced key servers
/// have to stay, and for which groups; empty for none. Waits some seconds for other changes of the disks. Throws
/// PexaCtlException.
std::string FindNeedForOldKeyServers(PexaManagerImpl& backend, const KelmCtl::Pexa::PexaInfoEncrypt& kernel);

/// Why this cluster of key servers can't take over while encryption is turned off: disk groups keep their keys then.
/// Empty for the one that they need, and when no group is encrypted. Throws PexaCtlException.
std::string FindNeedForKnownKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const std::string& cluster);

}  // namespace Pexasvc
