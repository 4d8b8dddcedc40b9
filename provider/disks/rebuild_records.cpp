#include "provider/disks/rebuild_records.h"

#include "platform/config_store/transaction.h"
#include "platform/runtime/clock.h"

namespace Hostsvc {

using TekuSettingStore::FilterSpecObject;
using TekuSettingStore::SettingStore;
using TekuSettingStore::SettingStoreObject;
using TekuSettingStore::SettingStoreObjectId;
using Welmo::System::ScopedLock;

namespace {

constexpr const char* kCacheDisk = "cache_disk";
constexpr const char* kCapacityDisk = "capacity_disk";
constexpr const char* kName = "name";
constexpr const char* kLastWipe = "last_wipe";
constexpr const char* kLwb = "lwb";

/// Returns the key of a record in the configuration store. If `id` is empty, the key selects all records.
SettingStoreObjectId MakeId(const std::string& id) { return {"disk_group_rebuild", "disks", "pexa", id}; }

}  // namespace

std::vector<RebuiltGroup> RebuildRecords::ReadEarlier() const {
    const std::shared_ptr<SettingStore> store = SettingStore::GetStore(TekuSettingStore::sGlobalNamespace);
    std::vector<RebuiltGroup> groups;
    for (const auto& object : store->GetObjects(FilterSpecObject(MakeId("")))) {
        RebuiltGroup& group = groups.emplace_back();
        group.id = object->GetSettingStoreObjectId().instanceId;
        int64_t isLwbEnabled = 0;
        object->GetValue(kLwb, isLwbEnabled);
        group.isLwbEnabled = isLwbEnabled != 0;
        for (const char* kind : {kCacheDisk, kCapacityDisk}) {
            for (const auto& stored : object->GetSubObjectInstances(FilterSpecObject(kind, "", "", ""))) {
                RebuiltGroup::Disk& disk = group.disks.emplace_back();
                stored->GetValue(kName, disk.name);
                stored->GetValue(kLastWipe, disk.lastWipe);
            }
        }
    }
    const ScopedLock guard(_lock);
    std::erase_if(groups, [&](const RebuiltGroup& group) NO_THREAD_SAFETY_ANALYSIS { return _own.contains(group.id); });
    return groups;
}

bool RebuildRecords::Add(RebuiltGroup& group) {
    group.id = group.disks.front().name + " " + Welmo::System::GetUtcDateTime().ToString();
    const auto object = std::make_shared<SettingStoreObject>(MakeId(group.id));
    object->SetValue(kLwb, int64_t{group.isLwbEnabled});
    for (const RebuiltGroup::Disk& disk : group.disks) {
        const char* kind = &disk == &group.disks.front() ? kCacheDisk : kCapacityDisk;
        const std::shared_ptr<TekuSettingStore::StoreObject> stored = object->CreateSubObject({kind, disk.name});
        stored->SetValue(kName, disk.name);
        stored->SetValue(kLastWipe, disk.lastWipe);
    }
    {
        const ScopedLock guard(_lock);
        _own.insert(group.id);
    }
    try {
        TekuSettingStore::RunTransaction([&](SettingStore& store) { store.SetObject(object, 0); });
        return true;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to record that the disk group of %1 is being rebuilt: %2",
                     group.disks.front().name, e);
        return false;
    }
}

void RebuildRecords::Remove(const std::string& id) {
    {
        const ScopedLock guard(_lock);
        _removed.insert(id);
    }
    RemoveAll();
}

void RebuildRecords::RemoveAll() {
    std::set<std::string> removed;
    {
        const ScopedLock guard(_lock);
        removed = _removed;
    }
    try {
        for (const std::string& id : removed) {
            TekuSettingStore::RunTransaction(
                [&](SettingStore& store) { store.DeleteObjects(FilterSpecObject(MakeId(id))); });
            const ScopedLock guard(_lock);
            _removed.erase(id);
        }
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to delete the record of a rebuilt disk group: %1", e);
        _retry.Request([self = Welmo::Ref<RebuildRecords>(this)] { self->RemoveAll(); });
    }
}

}  // namespace Hostsvc
