#include "platform/kernel_control/pexa_util.h"

#include <atomic>

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/application.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using SimulatedHost::Disk;
using SimulatedHost::World;

namespace {

std::atomic<void (*)(int, const char*)> libraryLog = nullptr;
std::atomic<int> libraryLogLevel = 0;

}  // namespace

void LogLibraryLine(Welmo::LogLevel level, const std::string& text) {
    auto log = libraryLog.load();
    if (log != nullptr && level <= libraryLogLevel) log(level, text.c_str());
}

bool PexaUtil::InitLibLogger(void (*log)(int, const char*), int level) {
    EnterGate("PexaUtil.InitLibLogger");
    libraryLogLevel = level;
    libraryLog = log;
    return log != nullptr;
}

bool PexaUtil::IsDiskTypeMultiTierVDisk(HostCtl::Pexa::DiskType type) {
    return type == HostCtl::Pexa::DiskType::MultiTierVDisk;
}

HostCtl::Pexa::PexaDiskRecord PexaUtil::GetPexaDisk(const std::string& name) {
    EnterGate("PexaUtil.GetPexaDisk", name);
    const World::Snapshot host = World::Get().Read();
    const Disk* disk = SimulatedHost::FindDisk(*host, name);
    if (disk == nullptr || !disk->present) SimulatedHost::RefuseDisk(name, "is unknown on this host");
    return SimulatedHost::DescribeDisk(*disk);
}

bool PexaUtil::IsLwbEnabledForDisk(const HostCtl::Pexa::PexaDiskRecord& record) { return record.lwb; }

void PexaUtil::FetchPexa2DiskIdentifierFromUuid(const std::string& uuid, std::string& identifier, bool) {
    EnterGate("PexaUtil.FetchPexa2DiskIdentifierFromUuid", uuid);
    const World::Snapshot host = World::Get().Read();
    const Disk* disk = SimulatedHost::FindDisk(*host, "pexa:" + uuid);
    identifier = disk == nullptr ? "" : disk->present ? disk->name : "pexa:" + uuid;
}

HostCtl::Pexa::DiskType PexaUtil::StringToStoragePoolDiskType(const std::string& text) {
    using HostCtl::Pexa::DiskType;
    return text == "singleTier" ? DiskType::SingleTier : DiskType::Local;
}

void PexaUtil::StoragePoolDiskTypeToString(HostCtl::Pexa::DiskType type, std::string& text) {
    text = type == HostCtl::Pexa::DiskType::SingleTier ? "singleTier" : "StoragePoolDiskType_Unknown";
}

std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> PexaUtil::GetPexaDisks(int type, bool) {
    constexpr int kDiskGroups = 1;
    EnterGate("PexaUtil.GetPexaDisks");
    std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> luns;
    const auto host = World::Get().Read();
    for (const Disk& disk : host->disks) {
        if (!disk.present || !disk.IsClaimed() || (type == kDiskGroups && disk.pool)) continue;
        luns.push_back(std::make_shared<HostCtl::Pexa::PexaDiskLun>(disk.name, disk.storageUuid));
    }
    return luns;
}

std::string PexaUtil::GetNodeUuid() {
    EnterGate("PexaUtil.GetNodeUuid");
    const World::Snapshot host = World::Get().Read();
    if (host->mode != "Mode_Compute") throw HostCtl::Lib::Pexa::PexaCtlException("The host isn't a client");
    return host->nodeUuid;
}

uint32_t PexaUtil::GetNodeType() {
    EnterGate("PexaUtil.GetNodeType");
    return SimulatedHost::GetNodeType(*World::Get().Read());
}

uint8_t PexaUtil::GetPexaPersonality() {
    EnterGate("PexaUtil.GetPexaPersonality");
    return static_cast<uint8_t>(World::Get().Read()->personality);
}

uint32_t PexaUtil::GetPexaMaxClusterSize() {
    constexpr uint32_t kMaxHosts = 64;
    EnterGate("PexaUtil.GetPexaMaxClusterSize");
    return kMaxHosts;
}

// The next three functions have no effect, because the simulated kernel has no such settings and caches.
void PexaUtil::SetOpenDeviceTimeout(int, int) { EnterGate("PexaUtil.SetOpenDeviceTimeout"); }
void PexaUtil::ResetMatchInUseDiskOption() { EnterGate("PexaUtil.ResetMatchInUseDiskOption"); }
void PexaUtil::OnPexaSystemRefresh() { EnterGate("PexaUtil.OnPexaSystemRefresh"); }

void PexaUtil::StopPexaMgmtDaemon() {
    EnterGate("PexaUtil.StopPexaMgmtDaemon");
    Welmo::Service::Application* daemon = Welmo::Service::GetApp();
    if (daemon == nullptr) throw HostCtl::Lib::Pexa::PexaCtlException("No management daemon runs in this process");
    daemon->RequestStop();
}

}  // namespace KelmCtl::Pexa
