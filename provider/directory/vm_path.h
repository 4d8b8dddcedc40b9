// Where the host has its datastores.
#pragma once

#include <string>
#include <string_view>

namespace PexaQuilmUtil {

/// Each is mounted below this folder, under its identifier, with a link of its name beside it.
inline constexpr std::string_view kVolumes = "/bvfs/volumes/";

/// What the link of this name leads to; empty when there is none.
std::string FindDatastore(const std::string& name);

}  // namespace PexaQuilmUtil
