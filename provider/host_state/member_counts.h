// Counts the cluster members that a report contains, for log messages. The result is 0 if there is no report.
#pragma once

#include <cstdint>

#include "platform/base_types/pexa_configuration.h"

namespace Pexasvc::Util {

inline uint32_t GetRuntimeInfoMemberCount(const Kor::Pexa::Host::PexaRuntimeInfo* info) {
    return info != nullptr && info->membershipList ? info->membershipList->size() : 0;
}

inline uint32_t GetClusterStatusMemberCount(const Kor::Pexa::Host::ClusterStatus* status) {
    return status != nullptr && status->memberUuids ? status->memberUuids->size() : 0;
}

}  // namespace Pexasvc::Util
