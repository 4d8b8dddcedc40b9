// How the cluster's nodes bring their objects under another data key. While the cluster's entry says that this is in
// progress, every living data node publishes how far it has come, and converts one object after the other.
#pragma once

#include <string>

#include "platform/simulated_host/actor.h"

namespace SimulatedHost {

// For an actor.

/// None for a node that has finished, or that waits because the new key isn't configured yet.
Steps ListConversionSteps(const Host& state);
/// The node's first step only publishes its counts. With a failure, its next object stays as it was and counts as
/// failed.
void TakeConversionStep(Host& state, const std::string& node, KELM_ReturnStatus failure);

}  // namespace SimulatedHost
