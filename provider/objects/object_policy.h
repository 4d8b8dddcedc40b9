#pragma once

#include <string>

namespace Hostsvc {

/// Sets an object's storage policy, for example `(("hostFailuresToTolerate" i1))`. Returns false on failure. In that
/// case, the object keeps its old policy, and `reason` contains the error. `uuid` must be a valid UUID.
bool SetObjectPolicy(const std::string& uuid, const std::string& policy, std::string& reason);

}  // namespace Hostsvc
