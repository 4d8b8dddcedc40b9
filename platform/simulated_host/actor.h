// Simulates the work that the storage kernel does in the background, such as evacuating and resynchronizing data.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

class World;

/// The next step of some background work.
struct Step {
    uint64_t revision;    // identifies the state from which the step continues
    int64_t delayMicros;  // how long to wait after that state was reached
};
/// Maps the name of each piece of work to its next step. The name is often the uuid of the node that does the work.
using Steps = std::map<std::string, Step>;

/// Performs one kind of background work, step by step, on the application's thread pool. All progress is stored in the
/// host's state. If this process is killed, the state's next owner therefore continues the work. Each step first calls
/// `CallGate::Enter("Actor", entryType)`, so that tests can hold the step or make it fail. A step that throws an
/// exception is logged and repeated.
class Actor {
public:
    /// Returns the next step of each operation that is active in `state`.
    using List = Steps (*)(const Host& state);
    /// Performs the next step of the work with this name, and changes the state so that the following step has another
    /// `revision`. If a test injected a failure, `failure` isn't KELM_OK. The function then either ends the work with
    /// this failure, or throws an exception to repeat the step.
    using Take = void (*)(Host& state, const std::string& name, KELM_ReturnStatus failure);

    /// `world` must exist until the process exits.
    Actor(World& world, const char* entryType, List list, Take take)
        : _world(world), _entryType(entryType), _list(list), _take(take) {}
    Actor(const Actor&) = delete;
    Actor& operator=(const Actor&) = delete;

    /// Schedules the next steps of all active operations. Must be called after each change of the host's state, with
    /// the new state. Doesn't throw.
    void ScheduleSteps(const Host& state);

private:
    void Schedule(const std::string& name, const Step& step);
    void TakeStep(const std::string& name, uint64_t revision);

    World& _world;
    const char* const _entryType;
    const List _list;
    const Take _take;
    Steps _scheduled;
};

}  // namespace SimulatedHost
