#include "platform/kernel_control/wipe_records.h"

#include <utility>

#include "platform/config_store/transaction.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::WipeDiskInfo;
using HostCtl::Pexa::WipeDiskState;
using SimulatedHost::Disk;
using SimulatedHost::Host;
using TekuSettingStore::SettingStore;
using TekuSettingStore::SettingStoreObject;
using TekuSettingStore::SettingStoreObjectId;

namespace {

/// Returns the id under which the disk's wipe record is stored. An empty name selects the records of all disks.
SettingStoreObjectId MakeId(const std::string& disk) { return {"wipe_disk", "disks", "pexa", disk}; }

/// Calls `work`, and throws a PexaCtlException if the configuration store fails.
template <class Work>
void UseStore(const Work& work) {
    try {
        work();
    } catch (const TekuSettingStore::SettingStoreException& e) {
        throw PexaCtlException(e.GetMessage());
    }
}

void Write(const WipeDiskInfo& info) {
    const auto object = std::make_shared<SettingStoreObject>(MakeId(info.diskName));
    object->SetValue("state", static_cast<int64_t>(info.state));
    object->SetValue("start_time", info.startTime);
    object->SetValue("completion_time", info.completionTime);
    object->SetValue("is_sanitize", int64_t{info.isSanitize});
    UseStore([&] { TekuSettingStore::RunTransaction([&](SettingStore& store) { store.SetObject(object, 0); }); });
}

std::shared_ptr<WipeDiskInfo> ReadRecord(const SettingStoreObject& object) {
    const auto info = std::make_shared<WipeDiskInfo>();
    info->diskName = object.GetSettingStoreObjectId().instanceId;
    int64_t state = 0;
    int64_t isSanitize = 0;
    object.GetValue("state", state);
    object.GetValue("start_time", info->startTime);
    object.GetValue("completion_time", info->completionTime);
    object.GetValue("is_sanitize", isSanitize);
    info->state = static_cast<WipeDiskState>(state);
    info->isSanitize = isSanitize != 0;
    return info;
}

/// Sets the disk's erasing state back to `erasing`, because its new wipe record could not be saved. `claims` is the
/// earlier value of `Host::formatCount`. If it has changed, does nothing, because the disk may have been claimed.
void RestoreErasingState(const std::string& name, uint32_t erasing, uint64_t claims) {
    try {
        SimulatedHost::World::Get().Apply([&](Host& state) {
            if (state.formatCount != claims) return;
            for (Disk& disk : state.disks) {
                if (disk.name == name && disk.erasing == SimulatedHost::NEVER) disk.erasing = erasing;
            }
        });
    } catch (const std::exception& e) {  // only logged, because the disk can simply be erased again
        KelmCtl::Pexa::LogLibraryLine(
            Welmo::LEVEL_WARNING,
            "Disk " + name + " has to be erased again because its state could not be restored: " + e.what());
    }
}

}  // namespace

void WipeDiskInfo::SetWipeStateAndTime(WipeDiskState newState, const std::string& time) {
    KelmCtl::Pexa::EnterGate("WipeDiskInfo.SetWipeStateAndTime", diskName);
    WipeDiskInfo changed = *this;
    changed.state = newState;
    changed.completionTime = time;
    Write(changed);
    *this = changed;
}

void KelmCtl::Pexa::PexaUtil::AddOrUpdateWipeDiskInfoToSettingStore(const WipeDiskInfo& info) {
    EnterGate("PexaUtil.AddOrUpdateWipeDiskInfoToSettingStore", info.diskName);
    // Clear the result of the disk's last erasure before writing the new record. Otherwise, if the process ended in
    // between, the new wipe would look successful although it never began.
    uint32_t previousErasing = SimulatedHost::NEVER;
    uint64_t claims = 0;
    SimulatedHost::World::Get().Apply([&](Host& state) {
        claims = state.formatCount;
        for (Disk& disk : state.disks) {
            if (disk.name != info.diskName || SimulatedHost::IsBeingErased(disk)) continue;
            previousErasing = std::exchange(disk.erasing, SimulatedHost::NEVER);
        }
    });
    try {
        Write(info);
    } catch (...) {
        RestoreErasingState(info.diskName, previousErasing, claims);
        throw;
    }
}

void KelmCtl::Pexa::PexaUtil::RestoreWipeDiskInfosFromSettingStore(
    std::map<std::string, std::shared_ptr<WipeDiskInfo>>& infos) {
    EnterGate("PexaUtil.RestoreWipeDiskInfosFromSettingStore");
    UseStore([&] {
        const std::shared_ptr<SettingStore> store = SettingStore::GetStore(TekuSettingStore::sGlobalNamespace);
        for (const auto& object : store->GetObjects(TekuSettingStore::FilterSpecObject(MakeId("")))) {
            const std::shared_ptr<WipeDiskInfo> info = ReadRecord(*object);
            infos[info->diskName] = info;
        }
    });
}
