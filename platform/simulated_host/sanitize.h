// Simulates the erasure of disks. Its progress depends only on the clock, so an erasure continues even if the process
// that started it exits.
#pragma once

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// The progress of the disk's current or last erasure.
struct ErasingProgress {
    int percent;
    int64_t secondsLeft;
};
ErasingProgress GetErasingProgress(const Disk& disk);

/// Starts to erase the disk, which takes `Host::sanitizeSeconds`. Call this only for a free disk that isn't already
/// being erased.
void BeginErasing(const Host& state, Disk& disk, Erasing kind);

}  // namespace SimulatedHost
