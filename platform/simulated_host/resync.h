// What the cluster's storage kernels do about its objects by themselves: copies take over the data that they lack, and
// objects get the owners that they move to.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// For actors. A failure is no outcome: the step is repeated.

/// Every second the disks take over as much as they can, each one copy after the other; at once without a rate.
Steps ListResyncSteps(const Host& state);
void TakeResyncStep(Host& state, const std::string& name, KELM_ReturnStatus failure);

/// Under the number of the move.
Steps ListMoveSteps(const Host& state);
void TakeMoveStep(Host& state, const std::string& name, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
