// Simulates the deduplication stores of a cluster with a storage pool (Krenn).
#pragma once

#include <string>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// The numbers of chunk objects and hash objects that a new deduplication store has.
inline constexpr uint32_t kChunkObjects = 2;
inline constexpr uint32_t kHashObjects = 1;

/// Adds a deduplication store with this uuid, and places the copies of its storage objects like those of other objects.
/// If this fails, throws PexaCtlException. The state may then be partly changed, so discard it.
void AddDedupStore(Host& state, const std::string& cluster, const std::string& uuid);

}  // namespace SimulatedHost
