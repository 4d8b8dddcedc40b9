// Decides how to change deduplication on a host whose disks form a storage pool (Krenn).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/data_efficiency.h"
#include "platform/runtime/log.h"
#include "types/kor/pexa/cluster_configuration.h"

namespace Hostsvc {

/// The host's current deduplication settings in the storage kernel. `isEnabled` is true if deduplication is on, or if
/// it is paused and was on before.
struct CurrentDedup {
    uint32_t state = KelmCtl::Pexa::DEDUP_OFF;
    bool isEnabled = false;
    std::string store{};
};

struct DedupChange {
    uint32_t state;
    std::string store;

    bool operator==(const DedupChange&) const = default;
};

/// Returns the changes that turn the current settings into the requested ones, in the order in which they must be made.
/// To enable deduplication in the paused state, the changes first turn it on and then pause it, so that the kernel can
/// resume it later. Throws SystemError if a storage pool doesn't support the request. Has no side effects except log
/// messages.
std::vector<DedupChange> DecideDedupChanges(const Kor::Pexa::DataEfficiencyConfigEx& requested,
                                            const CurrentDedup& present, const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
