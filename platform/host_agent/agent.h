// The host agent. Through its objects, other programs and the management daemon access the host's devices, datastores,
// options and tasks.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/base_types/tasks.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/any.h"

namespace HostAgent {

/// The data that the host agent has received, and its tasks, for tests and demos. Only the latest values are kept. To
/// see all calls to the agent, use CallGate::Calls().
struct AgentState {
    std::map<std::string, Welmo::Ref<Ardel::Any>> updates;  // the latest value of each property
    Welmo::Ref<Ardel::Any> datastoreConfig;                 // the latest argument of RefreshPexaDatastore()
    std::vector<Welmo::Ref<Kor::TaskInfo>> tasks;           // in the order of their creation
    std::vector<std::string> unmounts;                      // unmount notices, each as "event datastore..."
};

class Agent {
public:
    /// If `inventory` is null, the agent has no devices and no datastores.
    explicit Agent(Inventory* inventory = nullptr);
    ~Agent();
    Agent(const Agent&) = delete;
    Agent& operator=(const Agent&) = delete;

    /// Serves the agent's objects in this process, and directs the process's own calls to the host agent to them.
    void Attach();
    /// Loads a plug-in library and starts its service. The library "libName.so" must export the function
    /// "NamePluginEntry". If loading or starting fails, logs the error and continues without the plug-in. Don't call
    /// this function from several threads at the same time.
    void LoadPlugin(const std::string& library);
    /// Also serves other processes, through this Unix socket.
    void Listen(const std::string& socket);
    /// Closes the connections to this process, stops the plug-ins in the reverse order of their start, and then stops
    /// serving the agent's objects.
    void Stop();

    AgentState State() const;

private:
    struct Objects;
    const std::unique_ptr<Objects> _objects;
};

}  // namespace HostAgent
