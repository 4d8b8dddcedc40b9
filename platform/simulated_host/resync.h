// Simulates how the storage kernels of a cluster resynchronize copies of objects, and move objects to new owners.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// Actors (see actor.h) use these functions. If `failure` isn't KELM_OK, the two Take functions throw an exception, so
// that the actor repeats the step.

/// Returns the next step while any copy is being resynchronized. Each step simulates one second, in which every disk
/// receives up to `resyncRate` bytes. The copies on a disk are completed one after the other. If the rate is 0, all
/// data is copied at once.
Steps ListResyncSteps(const Host& state);
void TakeResyncStep(Host& state, const std::string& name, KELM_ReturnStatus failure);

/// Returns a step for each move that is in progress. The name of the step is the number of the move.
Steps ListMoveSteps(const Host& state);
void TakeMoveStep(Host& state, const std::string& name, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
