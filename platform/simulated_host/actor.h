// What the storage kernel does by itself about entries of the directory, step by step.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

class World;

struct Step {
    uint64_t writing;  // of the entry, which it goes on from
    int64_t micros;    // after that writing
};
/// By the node that takes it, or by another name for the work.
using Steps = std::map<std::string, Step>;

/// Takes steps when they are due, on the application's pool. It remembers nothing that isn't in the state, so that the
/// host's next owner goes on where this one was killed. Each step passes the call gate as "Actor" with the entries'
/// type as subject. One that fails otherwise is logged and repeated.
class Actor {
public:
    /// What is to be done now.
    using List = Steps (*)(const Host& state);
    /// Does what the list has under this name, and what it goes on from is then another; with a failure, that is the
    /// outcome, or it throws, and the step is repeated.
    using Take = void (*)(Host& state, const std::string& node, KELM_ReturnStatus failure);

    /// The world must live as long as the process.
    Actor(World& world, const char* entryType, List list, Take take)
        : _world(world), _entryType(entryType), _list(list), _take(take) {}
    Actor(const Actor&) = delete;
    Actor& operator=(const Actor&) = delete;

    /// Called with one state after the other. Throws nothing.
    void Follow(const Host& state);

private:
    void Schedule(const std::string& node, const Step& step);
    void TakeStep(const std::string& node, uint64_t writing);

    World& _world;
    const char* const _entryType;
    const List _list;
    const Take _take;
    Steps _scheduled;
};

}  // namespace SimulatedHost
