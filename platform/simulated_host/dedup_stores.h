// Deduplication stores of a Krenn cluster. Functions without side effects beyond the state they are given.
#pragma once

#include <string>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// How many objects a new store has.
inline constexpr uint32_t kChunkObjects = 2;
inline constexpr uint32_t kHashObjects = 1;

/// Adds a store and its objects, placed like others. Throws PexaCtlException when it can't be, and the state is then to
/// be dropped.
void AddDedupStore(Host& state, const std::string& cluster, const std::string& uuid);

}  // namespace SimulatedHost
