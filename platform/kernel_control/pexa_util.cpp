#include "platform/kernel_control/pexa_util.h"

#include <atomic>

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/operation.h"
#include "platform/runtime/application.h"
#include "types/directory/pexa_uuid.h"

namespace KelmCtl::Pexa {

using SimulatedHost::Disk;
using SimulatedHost::World;

namespace {

std::atomic<void (*)(int, const char*)> libraryLog = nullptr;
std::atomic<int> libraryLogLevel = 0;

bool ReadSwitch(const char* name) {
    EnterGate(std::string("PexaUtil.") + name);
    const auto switches = World::Get().Read().switches;
    const auto found = switches.find(name);
    return found != switches.end() && found->second;
}

}  // namespace

void LogLibraryLine(Welmo::LogLevel level, const std::string& text) {
    auto log = libraryLog.load();
    if (log != nullptr && level <= libraryLogLevel) log(level, text.c_str());
}

#define SWITCH(name) \
    bool PexaUtil::name() { return ReadSwitch(#name); }
#include "platform/kernel_control/switches.def"
#undef SWITCH

bool PexaUtil::InitLibLogger(void (*log)(int, const char*), int level) {
    EnterGate("PexaUtil.InitLibLogger");
    libraryLogLevel = level;
    libraryLog = log;
    return log != nullptr;
}

bool PexaUtil::IsValidUuid(const std::string& text) {
    PEXAUUID uuid;
    return PexaUuidFromText(text, uuid);
}

bool PexaUtil::IsDiskTypeMultiTierVDisk(HostCtl::Pexa::DiskType type) {
    return type == HostCtl::Pexa::DiskType::MultiTierVDisk;
}

std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> PexaUtil::GetPexaDisks(int, bool) {
    EnterGate("PexaUtil.GetPexaDisks");
    std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> luns;
    for (const Disk& disk : World::Get().Read().disks) {
        if (!disk.present || !disk.IsClaimed()) continue;
        luns.push_back(std::make_shared<HostCtl::Pexa::PexaDiskLun>(disk.name, disk.storageUuid));
    }
    return luns;
}

std::string PexaUtil::GetNodeUuid() {
    EnterGate("PexaUtil.GetNodeUuid");
    return World::Get().Read().nodeUuid;
}

uint32_t PexaUtil::GetNodeType() {
    EnterGate("PexaUtil.GetNodeType");
    return 0;
}

void PexaUtil::GetWitnessNodesFromQuilm(std::set<std::string>&) { EnterGate("PexaUtil.GetWitnessNodesFromQuilm"); }

bool PexaUtil::FindDiskDecommEntryWithoutUuid(QuilmDecomStateEntry&, bool) {
    EnterGate("PexaUtil.FindDiskDecommEntryWithoutUuid");
    return false;
}

// The simulated kernel keeps nothing that these three could change.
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

int ObjLib_Init() {
    KelmCtl::Pexa::EnterGate("ObjLib_Init");
    return 0;
}

void ObjLib_Exit() { KelmCtl::Pexa::EnterGate("ObjLib_Exit"); }
