// How the storage kernel takes this host out of service: what it does with the host's NODE_DECOM_STATE entry.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/simulated_host/state.h"
#include "types/directory/kernel_status_codes.h"

namespace SimulatedHost {

class World;

struct DecommissionStep {
    uint64_t writing;  // of the entry, which it goes on from
    int64_t micros;    // after that writing
};

/// Nothing while the entry asks for nothing. On a witness others move it on.
std::optional<DecommissionStep> GetNextStep(const Host& state);
/// Takes the step that is due, and writes the entry anew; with a failure, the work ends with it.
void TakeStep(Host& state, KELM_ReturnStatus failure);

/// Takes these steps when they are due, on the application's pool. It remembers nothing that isn't in the entry, so
/// that the host's next owner goes on where this one was killed. Each step passes the call gate as "Actor" with subject
/// "NODE_DECOM_STATE". One that fails otherwise is logged and repeated.
class DecommissionActor {
public:
    /// The world must live as long as the process.
    explicit DecommissionActor(World& world) : _world(world) {}

    /// Called with one state after the other. Throws nothing.
    void Follow(const Host& state);

private:
    void Schedule(const DecommissionStep& step);
    void Take(uint64_t writing);

    World& _world;
    uint64_t _writing = 0;  // whose next step was scheduled last
};

}  // namespace SimulatedHost
