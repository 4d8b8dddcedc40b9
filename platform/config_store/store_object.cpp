#include "platform/config_store/store_object.h"

#include "platform/runtime/call_gate.h"

namespace TekuSettingStore {

using Welmo::CallGate;

void StoreObject::SetValue(const std::string& name, std::string_view text) {
    CallGate::Enter("StoreObject.SetValue", name);
    _values.insert_or_assign(name, std::string(text));
}

void StoreObject::SetValue(const std::string& name, int64_t number) {
    CallGate::Enter("StoreObject.SetValue", name);
    _values.insert_or_assign(name, number);
}

template <typename T>
bool StoreObject::Get(const std::string& name, T& value) const {
    CallGate::Enter("StoreObject.GetValue", name);
    const auto found = _values.find(name);
    if (found == _values.end()) return false;
    const T* held = std::get_if<T>(&found->second);
    if (!held) throw SettingStoreException("GetValue: '" + name + "' has another type");
    value = *held;
    return true;
}

bool StoreObject::GetValue(const std::string& name, std::string& text) const { return Get(name, text); }

bool StoreObject::GetValue(const std::string& name, int64_t& number) const { return Get(name, number); }

std::shared_ptr<StoreObject> SettingStoreObject::CreateSubObject(const SubObjectId& id) {
    CallGate::Enter("SettingStoreObject.CreateSubObject", id.instanceId);
    if (id.key.empty()) throw SettingStoreException("CreateSubObject: the key is empty");
    return _subObjects.insert_or_assign(id, std::make_shared<StoreObject>()).first->second;
}

std::shared_ptr<StoreObject> SettingStoreObject::GetSubObject(const SubObjectId& id) const {
    CallGate::Enter("SettingStoreObject.GetSubObject", id.instanceId);
    const auto found = _subObjects.find(id);
    return found == _subObjects.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<StoreObject>> SettingStoreObject::GetSubObjectInstances(
    const FilterSpecObject& filter) const {
    CallGate::Enter("SettingStoreObject.GetSubObjectInstances", _id.instanceId);
    std::vector<std::shared_ptr<StoreObject>> matching;
    for (const auto& [id, subObject] : _subObjects) {
        if (id.key != filter.id.key) continue;
        if (filter.id.instanceId.empty() || id.instanceId == filter.id.instanceId) matching.push_back(subObject);
    }
    return matching;
}

}  // namespace TekuSettingStore
