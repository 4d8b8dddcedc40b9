// What the storage kernel hands out to those who may know it. It may be real: it is kept in memory only.
#pragma once

#include <string>

#include "platform/kernel_control/exceptions.h"

namespace SimulatedHost {

/// "sharedSecret", or one of the cloud's credentials: "accessKeyId", "secretAccessKey", "sessionToken", "region".
/// Throws PexaCtlException for another name.
void SetSecret(const std::string& name, const std::string& value);
/// Throws PexaCtlException while it isn't set.
std::string GetSecret(const std::string& name);

}  // namespace SimulatedHost
