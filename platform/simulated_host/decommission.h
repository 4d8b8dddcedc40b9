// Simulates how the storage kernel evacuates this host's data for maintenance mode. The request for this, and the
// kernel's progress, are in the host's directory entry of type NODE_DECOM_STATE.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// An Actor (see actor.h) uses these two functions.

/// Returns the next step of this host's evacuation. Returns an empty list if the directory entry doesn't request one,
/// and on a witness, where the management daemon updates the entry.
Steps ListDecommissionSteps(const Host& state);
/// Performs the next step. If `failure` isn't KELM_OK, the evacuation ends with this failure.
void TakeDecommissionStep(Host& state, const std::string& node, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
