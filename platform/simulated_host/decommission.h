// How the storage kernel takes this host out of service: what it does with the host's NODE_DECOM_STATE entry.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// For an actor.

/// This host's. None while the entry asks for nothing; on a witness others move it on.
Steps ListDecommissionSteps(const Host& state);
/// With a failure, the work ends with it.
void TakeDecommissionStep(Host& state, const std::string& node, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
