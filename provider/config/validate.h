// What a configuration update may not ask for.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/config/update_decision.h"

namespace Hostsvc {

/// Checks the request before anything is changed: in itself, against what this host is, and by the kernel. The first
/// thing that can't be is logged and thrown as a fault.
void ValidateConfigInfo(const Kor::Pexa::Host::ConfigInfo& requested, const PresentRole& present,
                        const std::vector<ClusterTarget>& targets, const UpdateDecision& decision,
                        const KelmCtl::Pexa::PexaInfo& kernel, const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
