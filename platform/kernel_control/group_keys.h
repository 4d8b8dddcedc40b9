// The keys of the storage kernel's disk groups.
#pragma once

#include <string>
#include <vector>

namespace KelmCtl::Pexa {

/// The cache disks of the groups with a disk that is still under another KEK than the configured one. A lost one is
/// named "pexa:" + its storage uuid. Throws PexaCtlException.
std::vector<std::string> ListGroupsUnderOldKeks();
/// The same of all groups with an encrypted disk.
std::vector<std::string> ListEncryptedGroups();

}  // namespace KelmCtl::Pexa
