// Simulates the work that the storage kernel does in the background, such as evacuating and resynchronizing data.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

class World;

/// The next step of a background operation.
struct Step {
    uint64_t revision;    // changes with each step; a scheduled step with an outdated revision is skipped
    int64_t delayMicros;  // how long to wait before the step
};
/// Maps each operation's name to its next step. The name is often the uuid of the node that performs the operation.
using Steps = std::map<std::string, Step>;

/// Performs one kind of background operation, step by step, on the application's thread pool. All progress is stored in
/// the host's state, so if this process is killed, the next process continues the work. Each step first calls
/// `CallGate::Enter("Actor", entryType)`, so that tests can hold the step or make it fail. If a step throws an
/// exception, the exception is logged, and the step is repeated after one second.
class Actor {
public:
    /// Returns the next step of each operation that is active in `state`.
    using List = Steps (*)(const Host& state);
    /// Performs the next step of the operation with this name, and changes the state so that the following step has a
    /// different `revision`. `failure` is the status that a test injected, or KELM_OK. After an injected failure, the
    /// function either ends the operation with this status, or throws an exception so that the step is repeated.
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
