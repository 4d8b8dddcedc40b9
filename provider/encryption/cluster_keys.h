#pragma once

#include <string>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Has the kernel make the keys with which the whole cluster is then configured: for "shallowRekey", "deepRekey" and
/// "disablement", which need encryption to be on, or for any other operation, which turns it on. What the information
/// doesn't say of the key servers is as configured. Throws a PexaFault or PexaCtlException.
Welmo::Ref<Kor::Pexa::Host::ClusterKeys> GenerateClusterKeys(const KelmCtl::Pexa::PexaInfo& kernel,
                                                             const Kor::Pexa::Host::EncryptionInfo& information,
                                                             const std::string& operation,
                                                             const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
