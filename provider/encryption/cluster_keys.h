#pragma once

#include <string>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Asks the kernel to generate new keys for the whole cluster, and returns them without applying them. `operation` is
/// "shallowRekey", "deepRekey" or "disablement", which require that encryption is enabled. Any other text means that
/// encryption is being enabled. Key server settings that `information` doesn't contain are taken from the host's
/// configuration. Throws a PexaFault or PexaCtlException.
Welmo::Ref<Kor::Pexa::Host::ClusterKeys> GenerateClusterKeys(const KelmCtl::Pexa::PexaInfo& kernel,
                                                             const Kor::Pexa::Host::EncryptionInfo& information,
                                                             const std::string& operation,
                                                             const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
