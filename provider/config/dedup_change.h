// What a requested deduplication means for a host of a Krenn cluster.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/data_efficiency.h"
#include "platform/runtime/log.h"
#include "types/kor/pexa/cluster_configuration.h"

namespace Hostsvc {

/// As the storage kernel has it. A paused one is enabled if it was on before.
struct PresentDedup {
    uint32_t state = KelmCtl::Pexa::DEDUP_OFF;
    bool isEnabled = false;
    std::string store{};
};

struct DedupChange {
    uint32_t state;
    std::string store;

    bool operator==(const DedupChange&) const = default;
};

/// The changes that lead to what is requested, in order: a deduplication that is to begin paused is turned on first, so
/// that the kernel knows how to go on. Throws SystemError for what a Krenn cluster doesn't allow. Has no side effects
/// beyond log lines.
std::vector<DedupChange> DecideDedupChanges(const Kor::Pexa::DataEfficiencyConfigEx& requested,
                                            const PresentDedup& present, const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
