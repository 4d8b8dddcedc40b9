// Simulates how the storage kernel evacuates this host's data for maintenance mode. The host's NODE_DECOM_STATE entry
// in the cluster directory contains the request and the kernel's progress.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// An Actor (see actor.h) uses these two functions.

/// Returns the next step of this host's evacuation, if there is one. Returns no step on a witness, where the management
/// daemon updates the directory entry.
Steps ListDecommissionSteps(const Host& state);
/// Performs the next step. If `failure` isn't KELM_OK, the evacuation ends with this failure.
void TakeDecommissionStep(Host& state, const std::string& node, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
