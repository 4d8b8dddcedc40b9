// Erasing the simulated host's disks. It goes on by the clock, whatever runs on the host.
#pragma once

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// How far a disk's last erasing has come.
struct ErasingProgress {
    int percent;
    int64_t secondsLeft;
};
ErasingProgress GetErasingProgress(const Disk& disk);

/// From now on for the host's sanitizeSeconds. The disk is free, and not being erased.
void BeginErasing(const Host& state, Disk& disk, Erasing kind);

}  // namespace SimulatedHost
