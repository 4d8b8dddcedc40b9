// The namespaces of a datastore, and the space that machines have freed in them. Datastores go by their container id
// without "pexa:".
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/kernel_status_codes.h"

// All throw PexaCtlException.
namespace KelmCtl::Pexa::PexaUtil {

KELM_ReturnStatus GetMountedNamespaces(const std::string& datastore, std::vector<std::string>& namespaces);
/// How much could go back to the storage pool, and a figure that says whether that pays.
KELM_ReturnStatus QueryReclaimableSpace(const std::string& datastore, const std::string& name, uint64_t& amount,
                                        uint32_t& figure);
/// Freed space goes back by itself, with so many bytes a second.
KELM_ReturnStatus EnableNamespaceAutoUnmap(const std::string& datastore, const std::string& name, uint32_t bandwidth);
KELM_ReturnStatus DisableNamespaceAutoUnmap(const std::string& datastore, const std::string& name);

}  // namespace KelmCtl::Pexa::PexaUtil
