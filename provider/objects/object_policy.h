#pragma once

#include <string>

namespace Hostsvc {

/// Gives the object this policy, in the form `(("hostFailuresToTolerate" i1))`. False: it keeps its old one, and
/// `reason` says why. The uuid must be one.
bool SetObjectPolicy(const std::string& uuid, const std::string& policy, std::string& reason);

}  // namespace Hostsvc
