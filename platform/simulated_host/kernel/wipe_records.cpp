#include "platform/kernel_control/wipe_records.h"

#include "platform/config_store/transaction.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/kernel/operation.h"

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::WipeDiskInfo;
using HostCtl::Pexa::WipeDiskState;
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
    Write(info);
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
