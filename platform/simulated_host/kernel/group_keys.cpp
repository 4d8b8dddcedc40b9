#include "platform/kernel_control/group_keys.h"

#include <algorithm>

#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

std::vector<std::string> ListGroupsUnderOldKeks() {
    EnterGate("ListGroupsUnderOldKeks");
    const SimulatedHost::World::Snapshot host = SimulatedHost::World::Get().Read();
    const std::string kek = SimulatedHost::GetCacheId(host->encryption.kmsClusterId, host->encryption.kekId);
    const auto isUnderOldKek = [&](const std::string& name) {
        const SimulatedHost::Disk* disk = SimulatedHost::FindDisk(*host, name);
        return disk != nullptr && disk->encrypted && disk->keyId != kek;
    };
    std::vector<std::string> names;
    for (const SimulatedHost::DiskGroup& group : host->groups) {
        if (!isUnderOldKek(group.cacheDisk) && std::ranges::none_of(group.capacityDisks, isUnderOldKek)) continue;
        const SimulatedHost::Disk* disk = SimulatedHost::FindDisk(*host, group.cacheDisk);
        names.push_back(disk->present ? disk->name : "pexa:" + disk->storageUuid);
    }
    return names;
}

}  // namespace KelmCtl::Pexa
