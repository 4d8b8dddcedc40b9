// Starts and stops the daemon's internal services, which are scripts.
#pragma once

#include "platform/kernel_control/hooks.h"

namespace Pexa::PyPexaMOProviderUtil {

/// Calls the function of the imported module PexaSystemExImpl that the action names, and returns when it has returned.
/// Called without the interpreter lock. Throws nothing: every failure is logged.
void ServiceControlCallback(HostCtl::Pexa::ServiceControlAction action);

}  // namespace Pexa::PyPexaMOProviderUtil
