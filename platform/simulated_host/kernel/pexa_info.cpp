#include "platform/kernel_control/pexa_info.h"

#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::Host;
using SimulatedHost::World;

Welmo::Ref<PexaInfo> PexaPluginImpl::GetPexaInfo() const {
    EnterGate("PexaPluginImpl.GetPexaInfo");
    return new PexaInfo;
}

// There is nothing to refresh, because every call reads the host's current state.
void PexaInfo::Refresh() const { EnterGate("PexaInfo.Refresh"); }

void PexaInfo::FormatDiskGroup(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks,
                               const SequentialProgressStep& step, uint8_t formatMode) const {
    EnterGate("PexaInfo.FormatDiskGroup", cacheDisk);
    if (!capacityDisks.empty()) EnterGate("PexaInfo.FormatDiskGroup", capacityDisks);
    size_t formatted = 0;
    World::Get().Apply([&](Host& state) {
        const uint32_t before = state.formatCount;
        SimulatedHost::FormatGroup(state, cacheDisk, capacityDisks);
        constexpr uint8_t kWithoutLwb = 0;
        constexpr uint8_t kWithLwb = 1;  // other modes keep the disk's current format
        bool& lwb = SimulatedHost::GetDisk(state, cacheDisk).lwb;
        lwb = formatMode == kWithLwb || (lwb && formatMode != kWithoutLwb);
        formatted = state.formatCount - before;
    });
    LogLibraryLine(Welmo::LEVEL_INFO,
                   "Formatted " + std::to_string(formatted) + " disks for the disk group of " + cacheDisk);
    ReportFinishedDisks(step, formatted);
}

void PexaInfo::UnmountDiskGroup(const std::string& cacheDisk, const std::string& mode,
                                const SequentialProgressStep& step, const std::string& reason, bool) const {
    EnterGate("PexaInfo.UnmountDiskGroup", cacheDisk);
    ChangeAfterEvacuation(cacheDisk, mode, step, [&](Host& state) { SimulatedHost::UnmountGroup(state, cacheDisk); });
    LogLibraryLine(Welmo::LEVEL_INFO, "Unmounted the disk group of " + cacheDisk + ", reason: " + reason);
}

void PexaInfo::UnmountDiskGroupByCacheName(const std::string& cacheDisk, bool) const {
    EnterGate("PexaInfo.UnmountDiskGroupByCacheName", cacheDisk);
    World::Get().Apply([&](Host& state) { SimulatedHost::UnmountGroup(state, cacheDisk); });
    LogLibraryLine(Welmo::LEVEL_INFO, "Unmounted the disk group of " + cacheDisk);
}

void PexaInfo::UpgradeDiskMappingFormat(const std::string& cacheDisk) const {
    EnterGate("PexaInfo.UpgradeDiskMappingFormat", cacheDisk);
    World::Get().Apply([&](Host& state) { SimulatedHost::UpgradeGroupFormat(state, cacheDisk); });
}

void PexaInfo::RemoveByUuid(const std::string& uuid, const SequentialProgressStep& step, const std::string& mode,
                            const std::string& reason) const {
    EnterGate("PexaInfo.RemoveByUuid", uuid);
    ChangeAfterEvacuation("pexa:" + uuid, mode, step, [&](Host& state) { SimulatedHost::RemoveByUuid(state, uuid); });
    LogLibraryLine(Welmo::LEVEL_INFO,
                   "Removed the disk or disk group with storage uuid " + uuid + ", reason: " + reason);
}

bool PexaInfo::IsAutoMountRequired() const {
    EnterGate("PexaInfo.IsAutoMountRequired");
    return SimulatedHost::HasDisksToMount(*World::Get().Read());
}

}  // namespace KelmCtl::Pexa
