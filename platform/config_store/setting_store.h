#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "platform/config_store/store_object.h"

namespace TekuSettingStore {

/// The only namespace of the store.
inline constexpr std::string_view sGlobalNamespace = "global";

/// A connection to the host's configuration store. The store contains objects that survive a restart of the host, and
/// all processes share it.
///
/// Objects can be written and deleted only in a transaction. Use RunTransaction() for that. Threads must not use the
/// same connection at the same time. Lists of objects are sorted by the bytes of their instance ids. All errors are
/// thrown as `SettingStoreException`. All `flags` arguments must be 0.
class SettingStore {
public:
    using ObjectHandle = std::shared_ptr<SettingStoreObject>;

    /// Opens a new connection. When the connection is destroyed, its open transaction is aborted.
    static std::shared_ptr<SettingStore> GetStore(std::string_view storeNamespace);

    /// Returns the object with this id, or null if it doesn't exist. An empty instance id isn't a wildcard here.
    virtual ObjectHandle GetObject(const SettingStoreObjectId& id) = 0;
    /// Writes the object. An existing object with the same id is replaced, including its sub-objects.
    virtual void SetObject(const ObjectHandle& object, int flags) = 0;
    /// Deletes all objects that match the filter. Does nothing if there are none.
    virtual void DeleteObjects(const FilterSpecObject& filter) = 0;
    virtual std::vector<ObjectHandle> GetObjects(const FilterSpecObject& filter) = 0;

    /// Begins a transaction. If another thread of this process has an open transaction, waits until that transaction
    /// ends. If another process has one, waits up to 10 s, and then throws. The thread that begins a transaction must
    /// also end it. Until then, this thread must not write through another connection.
    virtual void BeginTransaction() = 0;
    /// Writes the changes of the transaction to disk. If this throws, call AbortTransaction(). In that case, none of
    /// the changes were saved, with one exception: if only the last step of the commit failed, all of them were.
    virtual void CommitTransaction() = 0;
    /// Rolls back the transaction. Does nothing if no transaction is open.
    virtual void AbortTransaction() = 0;

    virtual ~SettingStore() = default;

    /// Returns all objects with the component, group and key of `id`. Ignores its instance id.
    static std::vector<ObjectHandle> GetDesiredUserConfigInstances(const SettingStoreObjectId& id, int flags);
    /// Records whether the host needs the object during boot. Does nothing if the object doesn't exist.
    static void SetBootStatus(const SettingStoreObjectId& id, bool neededAtBoot);
};

}  // namespace TekuSettingStore
