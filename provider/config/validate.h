// Checks configuration updates before they change anything.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/config/update_decision.h"

namespace Hostsvc {

/// Checks the request itself, whether it fits the host's current role, and whether the kernel allows it. Logs the first
/// problem and throws it as a fault.
void ValidateConfigInfo(const Kor::Pexa::Host::ConfigInfo& requested, const CurrentRole& present,
                        const std::vector<ClusterTarget>& targets, const UpdateDecision& decision,
                        const KelmCtl::Pexa::PexaInfo& kernel, const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
