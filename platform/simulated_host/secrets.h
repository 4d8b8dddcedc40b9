// Keeps the secrets that the storage kernel gives to its callers. They are kept only in memory, because scripts may set
// real secrets.
#pragma once

#include <string>

#include "platform/kernel_control/exceptions.h"

namespace SimulatedHost {

/// Sets a secret. `name` is "sharedSecret" for the cluster's shared secret, or one of the cloud credentials:
/// "accessKeyId", "secretAccessKey", "sessionToken", "region". Throws PexaCtlException if the name is unknown.
void SetSecret(const std::string& name, const std::string& value);
/// Throws PexaCtlException if the secret isn't set.
std::string GetSecret(const std::string& name);

}  // namespace SimulatedHost
