#include "platform/host_agent/datastores.h"

#include <algorithm>

#include "platform/object_framework/adapter_server.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

using Ardel::DataArray;
using Ardel::MoRef;
using Welmo::Ref;
using Welmo::System::ScopedLock;

class Datastores::Datastore : public Kor::Datastore, public Ardel::ManagedObjectImpl {
public:
    explicit Datastore(const DatastoreEntry& shown) : ManagedObjectImpl(shown.id), entry(shown) {}

    void GetSummary(Ref<Summary>& result) override {
        result = new Summary;
        result->type = entry.type;
        result->name = entry.name;
    }
    void GetInfo(Ref<Info>& result) override {
        result = new Info;
        result->containerId = entry.containerId;
    }

    const DatastoreEntry entry;
};

Datastores::Datastores(Inventory* inventory) : ManagedObjectImpl("ha-datastoresystem"), _inventory(inventory) {}
Datastores::~Datastores() = default;

bool Datastores::Update() {
    const ScopedLock updateGuard(_updateLock);
    return Serve(_inventory != nullptr ? _inventory->Datastores() : std::vector<DatastoreEntry>());
}

void Datastores::Clear() {
    const ScopedLock updateGuard(_updateLock);
    Serve({});
}

bool Datastores::Serve(const std::vector<DatastoreEntry>& entries) {
    std::vector<Ref<Datastore>> before;
    {
        const ScopedLock guard(_lock);
        before = _datastores;
    }
    std::vector<Ref<Datastore>> now;
    bool isChanged = before.size() != entries.size();
    for (const DatastoreEntry& entry : entries) {
        const auto known = std::ranges::find_if(before, [&](const auto& other) { return other->entry == entry; });
        if (known != before.end()) {
            now.push_back(*known);
            continue;
        }
        isChanged = true;
        now.emplace_back(new Datastore(entry));
        Ardel::GetAdapterServer()->Register(now.back().Get());
    }
    for (const Ref<Datastore>& datastore : before) {
        if (std::ranges::find(now, datastore) == now.end()) Ardel::GetAdapterServer()->Unregister(datastore.Get());
    }
    const ScopedLock guard(_lock);
    _datastores.swap(now);
    return isChanged;
}

void Datastores::GetDatastore(Ref<DataArray<MoRef>>& result) {
    result = new DataArray<MoRef>;
    const ScopedLock guard(_lock);
    for (const Ref<Datastore>& datastore : _datastores) result->push_back(datastore->_GetRef());
}

void Datastores::NotifyUnmount(const std::string& event, DataArray<MoRef>* datastores) {
    Welmo::CallGate::Enter("HostAgent.NotifyUnmount", event);
    std::string notice = event;
    if (datastores != nullptr) {
        for (const MoRef* datastore : *datastores) notice += " " + datastore->GetId();
    }
    const ScopedLock guard(_lock);
    _notices.push_back(notice);
}

std::vector<std::string> Datastores::GetNotices() const {
    const ScopedLock guard(_lock);
    return _notices;
}

}  // namespace HostAgent
