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

/// An error of the configuration store. The message names the operation and the reason.
WELMO_SIMPLE_EXCEPTION(SettingStoreException, HostCtl::Lib::HostCtlException);

inline constexpr char kEmptyString[] = "";

/// The id of an object in the store. The constructor's arguments don't have the order of the members: the key comes
/// first, followed by the group and the component.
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

/// The id of a sub-object within its object. The key must not be empty.
struct SubObjectId {
    std::string key;
    std::string instanceId;

    auto operator<=>(const SubObjectId&) const = default;
};

/// Selects objects by component, group and key, or sub-objects by key. An empty instance id matches all instances.
struct FilterSpecObject {
    explicit FilterSpecObject(SettingStoreObjectId id) : id(std::move(id)) {}
    FilterSpecObject(std::string key, std::string group, std::string component, std::string instanceId)
        : id(std::move(key), std::move(group), std::move(component), std::move(instanceId)) {}

    SettingStoreObjectId id;
};

/// A set of named values. Each value is an integer or a string, which may contain any bytes.
class StoreObject {
public:
    using Value = std::variant<std::string, int64_t>;

    virtual ~StoreObject() = default;

    void SetValue(const std::string& name, std::string_view text);
    void SetValue(const std::string& name, int64_t number);

    /// These two functions get the value with this name. If there is none, they return false and leave the output
    /// unchanged. They throw if the value has the other type.
    bool GetValue(const std::string& name, std::string& text) const;
    bool GetValue(const std::string& name, int64_t& number) const;

    /// Returns all values. Used by the store to read and write them.
    std::map<std::string, Value>& Values() { return _values; }
    const std::map<std::string, Value>& Values() const { return _values; }

private:
    template <typename T>
    bool Get(const std::string& name, T& value) const;

    std::map<std::string, Value> _values;
};

/// An object of the store, with its sub-objects. Changes are only made in memory until the object is passed to
/// `SettingStore::SetObject`.
class SettingStoreObject : public StoreObject {
public:
    explicit SettingStoreObject(SettingStoreObjectId id) : _id(std::move(id)) {}

    const SettingStoreObjectId& GetSettingStoreObjectId() const { return _id; }

    /// Creates a sub-object without values. Replaces an existing one with the same id.
    std::shared_ptr<StoreObject> CreateSubObject(const SubObjectId& id);
    /// Returns null if there is no sub-object with this id.
    std::shared_ptr<StoreObject> GetSubObject(const SubObjectId& id) const;
    /// Returns the sub-objects that match the filter's key and instance id, sorted by instance id.
    std::vector<std::shared_ptr<StoreObject>> GetSubObjectInstances(const FilterSpecObject& filter) const;

    /// Returns all sub-objects. Used by the store to read and write them.
    std::map<SubObjectId, std::shared_ptr<StoreObject>>& SubObjects() { return _subObjects; }

private:
    SettingStoreObjectId _id;
    std::map<SubObjectId, std::shared_ptr<StoreObject>> _subObjects;
};

}  // namespace TekuSettingStore
