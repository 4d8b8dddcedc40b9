#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/runtime/exception.h"

namespace TekuSettingStore {

/// Any failure of the configuration store; the message names the operation and the cause.
WELMO_SIMPLE_EXCEPTION(SettingStoreException, HostCtl::Lib::HostCtlException);

inline constexpr char kEmptyString[] = "";

/// Names one object of the store. Mind the order of the arguments: key, group, component.
struct SettingStoreObjectId {
    SettingStoreObjectId(std::string key, std::string group, std::string component, std::string instanceId = {})
        : component(std::move(component)),
          group(std::move(group)),
          key(std::move(key)),
          instanceId(std::move(instanceId)) {}

    std::string component;
    std::string group;
    std::string key;
    std::string instanceId;
};

/// Names a sub-object within its object. The key is never empty.
struct SubObjectId {
    std::string key;
    std::string instanceId;

    auto operator<=>(const SubObjectId&) const = default;
};

/// Selects objects by component, group and key, or sub-objects by key. An empty instance id matches every instance.
struct FilterSpecObject {
    explicit FilterSpecObject(SettingStoreObjectId id) : id(std::move(id)) {}
    FilterSpecObject(std::string key, std::string group, std::string component, std::string instanceId)
        : id(std::move(key), std::move(group), std::move(component), std::move(instanceId)) {}

    SettingStoreObjectId id;
};

/// Named values, each a text of any bytes or an integer.
class StoreObject {
public:
    using Value = std::variant<std::string, int64_t>;

    virtual ~StoreObject() = default;

    void SetValue(const std::string& name, std::string_view text);
    void SetValue(const std::string& name, int64_t number);

    /// False, and the output as it was, when there is no such value. Throws when it is of the other kind.
    bool GetValue(const std::string& name, std::string& text) const;
    bool GetValue(const std::string& name, int64_t& number) const;

    /// The values themselves, for the store.
    std::map<std::string, Value>& Values() { return _values; }
    const std::map<std::string, Value>& Values() const { return _values; }

private:
    template <typename T>
    bool Get(const std::string& name, T& value) const;

    std::map<std::string, Value> _values;
};

/// An object with its sub-objects, apart from the store: changes reach it with `SettingStore::SetObject` only.
class SettingStoreObject : public StoreObject {
public:
    explicit SettingStoreObject(SettingStoreObjectId id) : _id(std::move(id)) {}

    const SettingStoreObjectId& GetSettingStoreObjectId() const { return _id; }

    /// A new sub-object without values; it takes the place of one with the same id.
    std::shared_ptr<StoreObject> CreateSubObject(const SubObjectId& id);
    /// Null when there is none.
    std::shared_ptr<StoreObject> GetSubObject(const SubObjectId& id) const;
    /// The sub-objects that match the filter's key and instance id, by instance id.
    std::vector<std::shared_ptr<StoreObject>> GetSubObjectInstances(const FilterSpecObject& filter) const;

    /// The sub-objects themselves, for the store.
    std::map<SubObjectId, std::shared_ptr<StoreObject>>& SubObjects() { return _subObjects; }

private:
    SettingStoreObjectId _id;
    std::map<SubObjectId, std::shared_ptr<StoreObject>> _subObjects;
};

}  // namespace TekuSettingStore
