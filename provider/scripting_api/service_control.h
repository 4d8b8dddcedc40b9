// Starts and stops the daemon's internal services, which are implemented by scripts.
#pragma once

#include "platform/kernel_control/hooks.h"

namespace Pexa::PyPexaMOProviderUtil {

/// Calls the Python function that starts or stops the services, and waits until it returns. The function is in the
/// module PexaSystemExImpl, which must have been imported. Errors are logged and not thrown. The caller must not hold
/// the interpreter lock.
void ServiceControlCallback(HostCtl::Pexa::ServiceControlAction action);

}  // namespace Pexa::PyPexaMOProviderUtil
