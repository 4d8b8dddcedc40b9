#include "platform/simulated_host/storage_pool.h"

#include <algorithm>

#include "platform/kernel_control/pexa_info.h"
#include "platform/kernel_control/wipe_records.h"
#include "platform/runtime/call_gate.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Lib::Pexa::PexaStorageException;
using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::Disk;
using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

const std::string kUuidPrefix = "pexa:";

/// Erases the disks through the management daemon's callback. Throws PexaStorageException if one of them could not be
/// erased.
void EraseBeforeUse(const PexaInfoDisk& disks, const std::vector<std::string>& names,
                    const SequentialProgressStep& step) {
    PexaInfoDisk::Luns luns;
    for (const std::string& name : names) luns.push_back(std::make_shared<HostCtl::Pexa::PexaDiskLun>(name, ""));
    const HostCtl::Pexa::ReportedStep reported(step);
    disks.CallWipeStoragePoolDisks(luns, reported.GetData());
    std::map<std::string, std::shared_ptr<HostCtl::Pexa::WipeDiskInfo>> records;
    PexaUtil::RestoreWipeDiskInfosFromSettingStore(records);
    for (const std::string& name : names) {
        const auto record = records.find(name);
        if (record == records.end() || record->second->state != HostCtl::Pexa::WipeDiskState::Success) {
            throw PexaStorageException("Disk " + name + " could not be erased", name);
        }
    }
}

void MountAgain(const std::vector<std::string>& names, const SequentialProgressStep& step) {
    World::Get().Apply([&](Host& state) {
        for (const std::string& name : names) SimulatedHost::ReaddToPool(state, name);
    });
    ReportFinishedDisks(step, names.size());
}

void Unmount(const std::string& name, const std::string& mode, const SequentialProgressStep& step, bool force,
             const std::string& reason) {
    ChangeAfterEvacuation(name, force ? "NoAction" : mode, step,
                          [&](Host& state) { SimulatedHost::UnmountFromPool(state, name); });
    LogLibraryLine(Welmo::LEVEL_INFO, "Unmounted storage pool disk " + name + ", reason: " + reason);
}

std::vector<std::string> GetNames(const PexaInfo::PoolDisks& disks) {
    std::vector<std::string> names;
    for (const auto& [name, type] : disks) names.push_back(name);
    return names;
}

}  // namespace

void PexaInfo::AddStoragePoolDisks(const PoolDisks& disks, const SequentialProgressStep& step) const {
    const std::vector<std::string> names = GetNames(disks);
    EnterGate("PexaInfo.AddStoragePoolDisks", names);
    bool isErased = false;
    const World::Change change = [&](Host& state) {
        for (const std::string& name : names) {
            const uint32_t erasing = SimulatedHost::GetDisk(state, name).erasing;
            SimulatedHost::AddToPool(state, name);
            // Erasing all disks can take hours. In the meantime, another program may have used a disk that was already
            // erased.
            if (isErased && erasing == SimulatedHost::NEVER) {
                SimulatedHost::RefuseDisk(name, "has been used since it was erased");
            }
        }
    };
    World::Get().Try(change);
    if (World::Get().Read()->eraseBeforeUse) {
        EraseBeforeUse(_disk, names, step);
        isErased = true;
    }
    World::Get().Apply(change);
    if (isErased) return step.Report(100);
    ReportFinishedDisks(step, names.size());
}

void PexaInfo::AddLostStoragePoolDisks(const std::vector<std::string>& uuids, const SequentialProgressStep& step, bool,
                                       bool) const {
    EnterGate("PexaInfo.AddLostStoragePoolDisks", uuids);
    std::vector<std::string> names;
    names.reserve(uuids.size());
    for (const std::string& uuid : uuids) names.push_back(kUuidPrefix + uuid);
    MountAgain(names, step);
}

void PexaInfo::ReaddStoragePoolDisks(const PoolDisks& disks, const SequentialProgressStep& step, bool, bool) const {
    EnterGate("PexaInfo.ReaddStoragePoolDisks", GetNames(disks));
    MountAgain(GetNames(disks), step);
}

void PexaInfo::RemoveStoragePoolDisk(const std::string& uuid, const std::string& mode,
                                     const SequentialProgressStep& step, bool) const {
    EnterGate("PexaInfo.RemoveStoragePoolDisk", uuid);
    ChangeAfterEvacuation(kUuidPrefix + uuid, mode, step,
                          [&](Host& state) { SimulatedHost::RemoveFromPool(state, kUuidPrefix + uuid); });
}

void PexaInfo::UnmountStoragePoolDisk(const std::string& uuid, const std::string& mode,
                                      const SequentialProgressStep& step, bool, bool force,
                                      const std::string& reason) const {
    EnterGate("PexaInfo.UnmountStoragePoolDisk", uuid);
    Unmount(kUuidPrefix + uuid, mode, step, force, reason);
}

void PexaInfo::UnmountStoragePoolDiskByName(const std::string& name, const std::string& mode,
                                            const SequentialProgressStep& step, bool, bool force,
                                            const std::string& reason) const {
    EnterGate("PexaInfo.UnmountStoragePoolDiskByName", name);
    Unmount(name, mode, step, force, reason);
}

void PexaInfo::UnmountUnencryptedSpDisks() const {
    EnterGate("PexaInfo.UnmountUnencryptedSpDisks");
    World::Get().Apply(SimulatedHost::UnmountUnencryptedPoolDisks);
}

bool PexaInfoDisk::ClaimUnmountedSpDisk(ClaimUnmountedSpDiskReq&) const {
    if (Welmo::CallGate::Enter("PexaInfoDisk.ClaimUnmountedSpDisk") != 0) return false;
    bool areAllMounted = false;
    World::Get().Apply([&](Host& state) { areAllMounted = SimulatedHost::MountPoolDisks(state); });
    return areAllMounted;
}

void PexaInfoDisk::QueryStoragePoolDisksNoLock(std::vector<HostCtl::Pexa::StoragePoolDiskInfo>& infos) const {
    EnterGate("PexaInfoDisk.QueryStoragePoolDisksNoLock");
    infos.clear();
    const World::Snapshot state = World::Get().Read();
    for (const Disk& disk : state->disks) {
        if (!disk.pool) continue;
        infos.push_back({disk.formatVersion, disk.present ? disk.name : kUuidPrefix + disk.storageUuid,
                         disk.storageUuid, HostCtl::Pexa::DiskType::SingleTier, disk.keyId, disk.mounted,
                         disk.encrypted});
    }
}

void PexaInfoDisk::UpdateStoragePoolDisks(const std::vector<std::string>& uuids, int32_t version) const {
    EnterGate("PexaInfoDisk.UpdateStoragePoolDisks", uuids);
    World::Get().Apply([&](Host& state) { SimulatedHost::SetPoolFormat(state, uuids, version); });
}

}  // namespace KelmCtl::Pexa
