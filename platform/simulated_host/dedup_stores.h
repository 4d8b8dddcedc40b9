// Simulates the deduplication stores of a cluster with a storage pool (Krenn).
#pragma once

#include <string>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// The number of chunk objects and hash objects in a new deduplication store.
inline constexpr uint32_t kChunkObjects = 2;
inline constexpr uint32_t kHashObjects = 1;

/// Adds a deduplication store with this uuid, and creates its storage objects. If this function throws
/// PexaCtlException, the state may be partly changed, so discard it.
void AddDedupStore(Host& state, const std::string& cluster, const std::string& uuid);

}  // namespace SimulatedHost
