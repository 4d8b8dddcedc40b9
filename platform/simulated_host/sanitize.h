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

/// Starts to erase the disk, which takes the host's `sanitizeSeconds`. The disk must be free, and must not be in the
/// middle of another erasure.
void BeginErasing(const Host& state, Disk& disk, Erasing kind);

}  // namespace SimulatedHost
