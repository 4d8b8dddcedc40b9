/*
 * Builds the managed objects of the host agent, publishes them through the process-wide adapter
 * server, and runs plug-ins beside them. The constructor connects the objects to the inventory,
 * Attach() registers them and makes them available to scripts, and Listen() opens a socket for
 * other callers. Changes in the inventory flow through one handler to the storage, datastore and
 * host objects and to the device notices. Stop() takes all this down in a deliberate order, and
 * the destructor calls it too.
 */
#include "platform/host_agent/agent.h"

#include <dlfcn.h>

#include <filesystem>

#include "platform/host_agent/crypto_manager.h"
#include "platform/host_agent/device_notices.h"
#include "platform/host_agent/host_services.h"
#include "platform/host_agent/host_system.h"
#include "platform/host_agent/network_system.h"
#include "platform/host_agent/option_manager.h"
#include "platform/host_agent/storage_system.h"
#include "platform/host_agent/task_manager.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/soap_connection.h"
#include "platform/interpreter_bridge/test_controls.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/values.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/plugin.h"

namespace HostAgent {

using Ardel::DataArray;
using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::Service::Plugin;

namespace {

Ref<Ardel::KeyAnyValue> MakeEntry(const std::string& key, Ardel::Any* value) {
    const Ref<Ardel::KeyAnyValue> entry(new Ardel::KeyAnyValue);
    entry->key = key;
    entry->value = value;
    return entry;
}

/// Converts the state to a value for scripts: a list of key-value pairs with the keys "updates", "datastoreConfig",
/// "tasks" and "unmounts".
Ref<Ardel::Any> DescribeState(const AgentState& state) {
    using Entries = DataArray<Ardel::KeyAnyValue>;
    // The local references keep the new lists alive until the entries that refer to them have been
    // made.
    const Ref<Entries> updates(new Entries);
    for (const auto& [path, value] : state.updates) updates->push_back(MakeEntry(path, value.Get()));
    const Ref<DataArray<Kor::TaskInfo>> tasks(new DataArray<Kor::TaskInfo>);
    for (const Ref<Kor::TaskInfo>& task : state.tasks) tasks->push_back(task);

    const Ref<Entries> all(new Entries);
    all->push_back(MakeEntry("updates", updates.Get()));
    all->push_back(MakeEntry("datastoreConfig", state.datastoreConfig.Get()));
    all->push_back(MakeEntry("tasks", tasks.Get()));
    const Ref<Ardel::Array<std::string>> unmounts(
        new Ardel::Array<std::string>(state.unmounts.begin(), state.unmounts.end()));
    all->push_back(MakeEntry("unmounts", unmounts.Get()));
    return all;
}

/// Loads the library, which is never unloaded, and returns the plug-in that it creates.
Ref<Plugin> CreatePlugin(const std::string& path) {
    // RTLD_NOW resolves all functions at once, so a library with a missing symbol fails here and
    // not in the middle of a later call.
    void* const library = dlopen(path.c_str(), RTLD_NOW);
    if (library == nullptr) throw Welmo::NotFoundException(dlerror());
    Ardel::InitializeStaticTypes();  // checks the types that the library has registered

    // The name of the entry function comes from the file name: /x/libfoo.so gives libfoo, then
    // libfooPluginEntry, and finally fooPluginEntry. Only the last extension is removed, so
    // libfoo.so.1 would give foo.soPluginEntry.
    std::string entry = std::filesystem::path(path).stem().string() + "PluginEntry";
    if (entry.starts_with("lib")) entry.erase(0, 3);
    auto* const create = reinterpret_cast<Welmo::Service::PluginEntry*>(dlsym(library, entry.c_str()));
    if (create == nullptr) throw Welmo::NotFoundException(dlerror());
    Plugin* plugin = nullptr;
    create(nullptr, nullptr, &plugin);
    if (plugin == nullptr) throw Welmo::NotFoundException(entry + " created no plug-in");
    // Must come before DecRef(), which could otherwise release the last reference and destroy the
    // plug-in.
    Ref<Plugin> held(plugin);
    plugin->DecRef();  // releases the reference that the entry function has added
    return held;
}

// Logs a refusal or a standard exception instead of passing it on, so that Agent::Stop() can go on
// with the other plug-ins and the cleanup in LoadPlugin() doesn't throw.
void StopPlugin(Plugin& plugin) {
    try {
        if (plugin.StopPlugin()) return;
        Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "The plug-in %1 did not stop", plugin.GetName());
    } catch (const std::exception& e) {
        Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "The plug-in %1 did not stop: %2", plugin.GetName(), e);
    }
}

}  // namespace

struct Agent::Objects {
    // May be null. The agent doesn't delete it, and Stop() still calls it, so it must outlive the
    // agent.
    Inventory* inventory;
    Ref<HostServices> services;
    Ref<TaskManager> tasks;
    Ref<Datastores> datastores;
    // The objects that Attach() registers and Stop() unregisters. The references here keep them
    // alive in between.
    std::vector<Ref<Ardel::ManagedObject>> served{};
    std::vector<Ref<Plugin>> plugins{};  // the running plug-ins
    const Ref<DeviceNotices> deviceNotices{new DeviceNotices};
};

Agent::Agent(Inventory* inventory)
    : _objects(new Objects{inventory, new HostServices, new TaskManager, new Datastores(inventory)}) {
    const Ref<StorageSystem> storage(new StorageSystem(inventory));
    const Ref<Datastores> datastores = _objects->datastores;
    const Ref<CryptoManager> crypto(new CryptoManager(inventory, _objects->tasks));
    const Ref<HostSystem> host(new HostSystem(datastores, crypto));
    // Some of these objects are created right here, and this list holds the agent's only reference
    // to them.
    _objects->served = {_objects->services.Get(),
                        storage.Get(),
                        new NetworkSystem,
                        host.Get(),
                        datastores.Get(),
                        _objects->tasks.Get(),
                        new OptionManager(inventory),
                        crypto.Get()};
    if (inventory != nullptr) {
        // The handler holds references to the objects it needs rather than to the agent, so they
        // stay alive while it is set. Each change marks the storage device information as changed,
        // but the host's datastore list is marked only if Update() reports a difference.
        inventory->SetChangeHandler(
            [storage, datastores, host, notices = _objects->deviceNotices](bool haveDevicesChanged) {
                storage->_RecordAssign("storageDeviceInfo");
                if (haveDevicesChanged) notices->Announce();
                if (datastores->Update()) host->_RecordAssign("datastore");
            });
    }
}

// The objects still exist while Stop() runs. If it was called before, it runs again and finds no
// plug-ins left.
Agent::~Agent() { Stop(); }

void Agent::Attach() {
    for (const auto& object : _objects->served) Ardel::GetAdapterServer()->Register(object.Get());
    // Reads the datastores once now, because the change handler would do so only at the next
    // change.
    _objects->datastores->Update();
    // Scripts in this process reach the same adapter server as the callers of the socket, but
    // without a connection.
    PyCppArdel::SoapConnection::SetLocalAgent(new Ardel::LocalAdapter(Ardel::GetAdapterServer(), "pexamgmtd"));
    // The control refers to this agent, so Stop() must remove it before the agent is destroyed.
    PyCppArdel::RegisterControl("agentState", [this](const auto&) { return DescribeState(State()); });
}

// Failures are logged and not reported to the caller, so one bad plug-in doesn't keep the agent
// from starting others. The interpreter lock is given up until the method returns, even while a
// failure is cleaned up and logged, so scripts on other threads can run meanwhile.
void Agent::LoadPlugin(const std::string& library) {
    const PyCppArdel::InterpreterUnlock unlock;
    try {
        const Ref<Plugin> plugin = CreatePlugin(library);
        plugin->InitPlugin();
        // From here on, a failure must stop the plug-in again, because it has been initialized.
        // The guard is declared after the reference, so it runs while the plug-in still exists. If
        // InitPlugin() itself throws, StopPlugin() isn't called.
        Welmo::OnExit stop([&plugin] { StopPlugin(*plugin); });
        plugin->StartPlugin();
        _objects->plugins.push_back(plugin);
        // Dismissed only once the plug-in is in the list, because from then on Stop() is
        // responsible for it.
        stop.Dismiss();
    } catch (const std::exception& e) {
        Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "Failed to start the plug-in %1: %2", library, e);
    }
}

// Unlike LoadPlugin(), lets exceptions reach the caller.
void Agent::Listen(const std::string& socket) {
    Welmo::System::CreateFolderOf(socket);  // the folder is deleted whenever the host restarts
    Ardel::GetAdapterServer()->Listen(socket);
    Logger::sDefaultLogger->Log(Welmo::LEVEL_INFO, "The host agent serves callers on %1", socket);
}

void Agent::Stop() {
    // Comes first, so that the server is stopped before the objects and plug-ins behind it are
    // taken down.
    Ardel::GetAdapterServer()->Stop();
    // Stops the plug-ins in reverse order of loading, so one that uses an earlier one can still do
    // so while it stops. Each leaves the list only after it was stopped, which keeps it alive
    // until then.
    for (auto& plugins = _objects->plugins; !plugins.empty(); plugins.pop_back()) StopPlugin(*plugins.back());
    PyCppArdel::RegisterControl("agentState", nullptr);
    // Must precede the cleanup below. A later change would otherwise announce devices after the
    // notices have stopped, or fill the datastores again after Clear().
    if (_objects->inventory != nullptr) _objects->inventory->SetChangeHandler(nullptr);
    _objects->deviceNotices->Stop();
    for (const auto& object : _objects->served) Ardel::GetAdapterServer()->Unregister(object.Get());
    _objects->datastores->Clear();
    _objects->tasks->Clear();
}

AgentState Agent::State() const {
    // The values are matched by position, so their order must follow that of the fields of
    // AgentState.
    return {_objects->services->GetProperties(), _objects->services->GetDatastoreConfig(), _objects->tasks->GetTasks(),
            _objects->datastores->GetNotices()};
}

}  // namespace HostAgent
