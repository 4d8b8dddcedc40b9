// Finds the host's datastores in the file system.
#pragma once

#include <string>
#include <string_view>

namespace PexaQuilmUtil {

/// The folder in which datastores are mounted. Each datastore has a folder there that is named after its identifier,
/// and a symbolic link to this folder that has the datastore's name.
inline constexpr std::string_view kVolumes = "/bvfs/volumes/";

/// Returns the identifier of the datastore with this name, or an empty string if there is no such datastore.
std::string FindDatastore(const std::string& name);

}  // namespace PexaQuilmUtil
