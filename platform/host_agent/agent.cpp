#include "platform/host_agent/agent.h"

#include <dlfcn.h>

#include <filesystem>

#include "platform/base_types/disks.h"
#include "platform/base_types/hosts.h"
#include "platform/host_agent/tasks.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/soap_connection.h"
#include "platform/interpreter_bridge/test_controls.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/values.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/plugin.h"
#include "types/quayd/host_services_interface.h"

namespace HostAgent {

using Ardel::DataArray;
using Ardel::ManagedObjectImpl;
using Ardel::MoRef;
using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::Service::Plugin;
using Welmo::System::ScopedLock;

namespace {

/// What callers have told the agent. Calls that are under way when the agent ends still write to it.
class Record : public Welmo::ObjectImpl {
public:
    void Count(const char* operation) {
        const ScopedLock guard(_lock);
        _state.calls[operation]++;
    }
    void AddUpdate(const std::string& path, Ardel::Any* value) {
        const ScopedLock guard(_lock);
        _state.updates.push_back({path, Ref<Ardel::Any>(value)});
    }
    void AddRefresh(Ardel::Any* value) {
        const ScopedLock guard(_lock);
        _state.refreshes.emplace_back(value);
    }
    AgentState Get() const {
        const ScopedLock guard(_lock);
        return _state;
    }

private:
    mutable Welmo::System::MutexValue _lock;
    AgentState _state;
};

class HostServices : public Quayd::HostsvcManager, public ManagedObjectImpl {
public:
    explicit HostServices(const Ref<Record>& record)
        : ManagedObjectImpl("ha-internalsvc-hostsvcmgr"), _record(record) {}

    void UpdatePexaProperty(const std::string& propertyPath, Ardel::Any* property) override {
        Welmo::CallGate::Enter("HostAgent.UpdatePexaProperty", propertyPath);
        _record->AddUpdate(propertyPath, property);
    }
    void RefreshPexaDatastore(Ardel::Any* pexaProperty) override {
        Welmo::CallGate::Enter("HostAgent.RefreshPexaDatastore");
        _record->AddRefresh(pexaProperty);
    }
    void RefreshDatastores() override { _record->Count("RefreshDatastores"); }
    void RefreshPhysicalNic(const std::string&) override { _record->Count("RefreshPhysicalNic"); }
    void RefreshDefaultGateway() override { _record->Count("RefreshDefaultGateway"); }
    void RefreshServiceConsoleNic() override { _record->Count("RefreshServiceConsoleNic"); }
    void RefreshNetworkConfig() override { _record->Count("RefreshNetworkConfig"); }
    void ListModeOperations(Ref<Ardel::Array<std::string>>& result) override {
        _record->Count("ListModeOperations");
        result = new Ardel::Array<std::string>;
    }

private:
    const Ref<Record> _record;
};

class StorageSystem : public Kor::Host::StorageSystem, public ManagedObjectImpl {
public:
    StorageSystem(const Ref<Record>& record, Inventory* inventory)
        : ManagedObjectImpl("storageSystem"), _record(record), _inventory(inventory) {}

    void GetStorageDeviceInfo(Ref<Kor::Host::StorageDeviceInfo>& result) override {
        Welmo::CallGate::Enter("HostAgent.GetStorageDeviceInfo");
        result = new Kor::Host::StorageDeviceInfo;
        if (_inventory != nullptr) result->scsiLun = _inventory->Luns();
    }
    void Rescan() override {
        Welmo::CallGate::Enter("HostAgent.Rescan");
        _record->Count("Rescan");
        if (_inventory != nullptr) _inventory->Rescan();
    }

private:
    const Ref<Record> _record;
    Inventory* const _inventory;
};

class NetworkSystem : public Kor::Host::NetworkSystem, public ManagedObjectImpl {
public:
    explicit NetworkSystem(const Ref<Record>& record) : ManagedObjectImpl("networkSystem"), _record(record) {}
    void Refresh() override { _record->Count("Refresh"); }

private:
    const Ref<Record> _record;
};

class Datastore : public Kor::Datastore, public ManagedObjectImpl {
public:
    explicit Datastore(const DatastoreEntry& entry) : ManagedObjectImpl(entry.id), _entry(entry) {}

    void GetSummary(Ref<Summary>& result) override {
        result = new Summary;
        result->type = _entry.type;
        result->name = _entry.name;
    }
    void GetInfo(Ref<Info>& result) override {
        result = new Info;
        result->containerId = _entry.containerId;
    }

private:
    const DatastoreEntry _entry;
};

class HostSystem : public Kor::HostSystem, public ManagedObjectImpl {
public:
    explicit HostSystem(std::vector<Ref<Datastore>> datastores)
        : ManagedObjectImpl("ha-host"), _datastores(std::move(datastores)) {}

    void GetRuntime(Ref<RuntimeInfo>& result) override {
        result = new RuntimeInfo;
        result->cryptoState = std::string(CRYPTOSTATE_INCAPABLE);
    }
    void GetDatastore(Ref<DataArray<MoRef>>& result) override {
        result = new DataArray<MoRef>;
        for (const Ref<Datastore>& datastore : _datastores) result->push_back(datastore->_GetRef());
    }

private:
    const std::vector<Ref<Datastore>> _datastores;
};

Ref<Ardel::KeyAnyValue> MakeEntry(const std::string& key, Ardel::Any* value) {
    const Ref<Ardel::KeyAnyValue> entry(new Ardel::KeyAnyValue);
    entry->key = key;
    entry->value = value;
    return entry;
}

/// The state as scripts see it: "updates", "refreshes" and "calls" are lists of keys and values, "tasks" one of tasks.
Ref<Ardel::Any> DescribeState(const AgentState& state) {
    using Entries = DataArray<Ardel::KeyAnyValue>;
    const Ref<Entries> updates(new Entries);
    for (const AgentState::PropertyUpdate& update : state.updates) {
        updates->push_back(MakeEntry(update.path, update.value.Get()));
    }
    const Ref<Entries> refreshes(new Entries);
    for (const Ref<Ardel::Any>& value : state.refreshes) refreshes->push_back(MakeEntry("", value.Get()));
    const Ref<Entries> calls(new Entries);
    for (const auto& [name, count] : state.calls) calls->push_back(MakeEntry(name, new Ardel::Primitive<int>(count)));
    const Ref<DataArray<Kor::TaskInfo>> tasks(new DataArray<Kor::TaskInfo>);
    for (const Ref<Kor::TaskInfo>& task : state.tasks) tasks->push_back(task);

    const Ref<Entries> all(new Entries);
    all->push_back(MakeEntry("updates", updates.Get()));
    all->push_back(MakeEntry("refreshes", refreshes.Get()));
    all->push_back(MakeEntry("calls", calls.Get()));
    all->push_back(MakeEntry("tasks", tasks.Get()));
    return all;
}

/// The plug-in that the library makes. The library stays loaded for good.
Ref<Plugin> CreatePlugin(const std::string& path) {
    void* const library = dlopen(path.c_str(), RTLD_NOW);
    if (library == nullptr) throw Welmo::NotFoundException(dlerror());
    Ardel::InitializeStaticTypes();  // the library may have brought some

    std::string entry = std::filesystem::path(path).stem().string() + "PluginEntry";
    if (entry.starts_with("lib")) entry.erase(0, 3);
    auto* const create = reinterpret_cast<Welmo::Service::PluginEntry*>(dlsym(library, entry.c_str()));
    if (create == nullptr) throw Welmo::NotFoundException(dlerror());
    Plugin* plugin = nullptr;
    create(nullptr, nullptr, &plugin);
    if (plugin == nullptr) throw Welmo::NotFoundException(entry + " made no plug-in");
    Ref<Plugin> held(plugin);
    plugin->DecRef();  // the one that the entry added
    return held;
}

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
    Inventory* inventory;
    Ref<Record> record;
    Ref<TaskManager> tasks;
    std::vector<Ref<Ardel::ManagedObject>> served;
    std::vector<Ref<Plugin>> plugins;  // those that run
};

Agent::Agent(Inventory* inventory) : _objects(new Objects{inventory, new Record, new TaskManager, {}, {}}) {
    std::vector<Ref<Datastore>> datastores;
    if (inventory != nullptr) {
        for (const DatastoreEntry& entry : inventory->Datastores()) datastores.emplace_back(new Datastore(entry));
    }
    const Ref<Record>& record = _objects->record;
    const Ref<StorageSystem> storage(new StorageSystem(record, inventory));
    _objects->served = {new HostServices(record), storage.Get(), new NetworkSystem(record), new HostSystem(datastores),
                        _objects->tasks.Get()};
    for (const Ref<Datastore>& datastore : datastores) _objects->served.emplace_back(datastore.Get());
    if (inventory != nullptr) {
        inventory->SetChangeHandler([storage] { storage->_RecordAssign("storageDeviceInfo"); });
    }
}

Agent::~Agent() { Stop(); }

void Agent::Attach() {
    for (const auto& object : _objects->served) Ardel::GetAdapterServer()->Register(object.Get());
    PyCppArdel::SoapConnection::SetLocalAgent(new Ardel::LocalAdapter(Ardel::GetAdapterServer(), "pexamgmtd"));
    PyCppArdel::RegisterControl("agentState", [this](const auto&) { return DescribeState(State()); });
}

void Agent::LoadPlugin(const std::string& library) {
    const PyCppArdel::InterpreterUnlock unlock;
    try {
        const Ref<Plugin> plugin = CreatePlugin(library);
        plugin->InitPlugin();
        Welmo::OnExit stop([&plugin] { StopPlugin(*plugin); });
        plugin->StartPlugin();
        _objects->plugins.push_back(plugin);
        stop.Dismiss();
    } catch (const std::exception& e) {
        Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "The plug-in %1 is left out: %2", library, e);
    }
}

void Agent::Listen(const std::string& socket) {
    const std::string folder = std::filesystem::path(socket).parent_path();
    Welmo::System::SystemFactory::CreateFile(folder)->CreateDirectory(true);  // gone after each start of the host
    Ardel::GetAdapterServer()->Listen(socket);
    Logger::sDefaultLogger->Log(Welmo::LEVEL_INFO, "The host agent serves callers on %1", socket);
}

void Agent::Stop() {
    Ardel::GetAdapterServer()->Stop();
    for (auto& plugins = _objects->plugins; !plugins.empty(); plugins.pop_back()) StopPlugin(*plugins.back());
    PyCppArdel::RegisterControl("agentState", nullptr);
    if (_objects->inventory != nullptr) _objects->inventory->SetChangeHandler(nullptr);
    for (const auto& object : _objects->served) Ardel::GetAdapterServer()->Unregister(object.Get());
    _objects->tasks->Clear();
}

AgentState Agent::State() const {
    AgentState state = _objects->record->Get();
    state.tasks = _objects->tasks->GetTasks();
    return state;
}

}  // namespace HostAgent
