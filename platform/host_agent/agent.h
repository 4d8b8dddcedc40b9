// The host agent: it shows the host to the rest of the product, and keeps the tasks that callers follow.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/base_types/tasks.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/any.h"

namespace HostAgent {

/// What the agent was told and holds, for tests and demonstrations. What it was told before stands in the call gate.
struct AgentState {
    std::map<std::string, Welmo::Ref<Ardel::Any>> updates;  // the last value of each property
    Welmo::Ref<Ardel::Any> datastoreConfig;                 // the last that came with a refresh of the datastore
    std::vector<Welmo::Ref<Kor::TaskInfo>> tasks;           // in the order of their making
    std::vector<std::string> unmounts;                      // notices of them, "event datastore datastore"
};

class Agent {
public:
    /// Without an inventory the agent has no devices and no datastores.
    explicit Agent(Inventory* inventory = nullptr);
    ~Agent();
    Agent(const Agent&) = delete;
    Agent& operator=(const Agent&) = delete;

    /// Serves the agent's objects in this process and makes it the one that the process is connected to.
    void Attach();
    /// Brings in the service of a plug-in library, "libName.so" with the entry "NamePluginEntry". One that can't be
    /// loaded or doesn't start is left out, and the log says why. Called by one thread at a time.
    void LoadPlugin(const std::string& library);
    /// Serves callers on this socket too.
    void Listen(const std::string& socket);
    /// Ends this process's connections, the plug-ins, the last one first, and the agent's objects.
    void Stop();

    AgentState State() const;

private:
    struct Objects;
    const std::unique_ptr<Objects> _objects;
};

}  // namespace HostAgent
