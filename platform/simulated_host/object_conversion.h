// Simulates how the nodes of a cluster convert their objects to a new data key. While the cluster's directory entry
// says that the conversion is in progress, each living data node converts one object after the other, and publishes its
// progress in its own directory entry.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// An Actor (see actor.h) uses these two functions.

/// Returns the next step of each node. There is no step for nodes that have converted all their objects, and none at
/// all if the new data key isn't configured yet.
Steps ListConversionSteps(const Host& state);
/// Encrypts the node's next object with the current data key. The node's first step converts nothing, but publishes how
/// many objects the node has to convert. If `failure` isn't KELM_OK, the object is left unchanged and reported as
/// failed.
void TakeConversionStep(Host& state, const std::string& node, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
