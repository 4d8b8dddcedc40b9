// Manages the namespaces of datastores, and reclaims the space that virtual machines have freed in them. A datastore is
// identified by its container id without the prefix "pexa:".
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/kernel_status_codes.h"

// All functions in this namespace return a status if they fail, but they can also throw PexaCtlException. Callers must
// handle both.
namespace KelmCtl::Pexa::PexaUtil {

KELM_ReturnStatus GetMountedNamespaces(const std::string& datastore, std::vector<std::string>& namespaces);
/// Returns in `amount` how much space could be returned to the storage pool. The higher `figure` is, the more
/// worthwhile it is to reclaim this space.
KELM_ReturnStatus QueryReclaimableSpace(const std::string& datastore, const std::string& name, uint64_t& amount,
                                        uint32_t& figure);
/// Lets the kernel return freed space to the storage pool automatically. `bandwidth` is the rate in bytes per second.
KELM_ReturnStatus EnableNamespaceAutoUnmap(const std::string& datastore, const std::string& name, uint32_t bandwidth);
KELM_ReturnStatus DisableNamespaceAutoUnmap(const std::string& datastore, const std::string& name);

}  // namespace KelmCtl::Pexa::PexaUtil
