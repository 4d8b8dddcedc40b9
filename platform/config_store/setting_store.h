#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "platform/config_store/store_object.h"

namespace TekuSettingStore {

/// The store's one namespace.
inline constexpr std::string_view sGlobalNamespace = "global";

/// The host configuration store: objects that outlive the process, shared by all processes of the host.
///
/// A handle has a connection of its own and serves one thread at a time. Writes outside a transaction are each durable
/// and whole when they return. Objects are listed by instance id, byte by byte. Every failure is a
/// `SettingStoreException`. `flags` has no bits yet and must be 0.
class SettingStore {
public:
    using ObjectHandle = std::shared_ptr<SettingStoreObject>;

    /// A new handle. Dropping it aborts a transaction that is still open.
    static std::shared_ptr<SettingStore> GetStore(std::string_view storeNamespace);

    /// The object with exactly this id, or null.
    virtual ObjectHandle GetObject(const SettingStoreObjectId& id) = 0;
    /// Writes the object; one with the same id is replaced together with its sub-objects.
    virtual void SetObject(const ObjectHandle& object, int flags) = 0;
    /// Deletes what matches; nothing to delete is no error.
    virtual void DeleteObjects(const FilterSpecObject& filter) = 0;
    virtual std::vector<ObjectHandle> GetObjects(const FilterSpecObject& filter) = 0;

    /// Waits for other writers: without limit for those of this process, up to 10 s for other processes.
    /// The thread that began a transaction also ends it, and writes through no other handle meanwhile.
    virtual void BeginTransaction() = 0;
    /// After a failure the transaction is still to be aborted. Nothing of it is committed then, unless only its last
    /// flush failed: then all of it stands.
    virtual void CommitTransaction() = 0;
    /// Without an open transaction it does nothing.
    virtual void AbortTransaction() = 0;

    virtual ~SettingStore() = default;

    /// All instances of the id's key.
    static std::vector<ObjectHandle> GetDesiredUserConfigInstances(const SettingStoreObjectId& id, int flags);
    /// Marks whether the object is needed at boot. An object that is absent stays absent.
    static void SetBootStatus(const SettingStoreObjectId& id, bool neededAtBoot);
};

}  // namespace TekuSettingStore
