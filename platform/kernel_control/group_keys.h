// Lists the disk groups that are encrypted, and those that still use an old key.
#pragma once

#include <string>
#include <vector>

namespace KelmCtl::Pexa {

/// Lists the disk groups that have a disk encrypted with a key-encryption key (KEK) other than the configured one.
/// Returns the names of their cache disks. A lost cache disk is named "pexa:" followed by its storage uuid. Throws
/// PexaCtlException on failure.
std::vector<std::string> ListGroupsUnderOldKeks();
/// Lists the disk groups that have an encrypted disk. Returns the same kind of names as ListGroupsUnderOldKeks(), and
/// throws PexaCtlException on failure.
std::vector<std::string> ListEncryptedGroups();

}  // namespace KelmCtl::Pexa
