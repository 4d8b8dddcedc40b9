/*
 * Lists the disk groups in which at least one disk meets a condition on its encryption. Both
 * public functions pass the gate, take a snapshot and hand ListGroups a predicate for a single
 * disk.
 */
#include "platform/kernel_control/group_keys.h"

#include <algorithm>
#include <functional>

#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using SimulatedHost::Disk;
using SimulatedHost::World;

namespace {

std::vector<std::string> ListGroups(const SimulatedHost::Host& host, const std::function<bool(const Disk&)>& isMeant) {
    const auto isOneMeant = [&](const std::string& name) {
        const Disk* disk = SimulatedHost::FindDisk(host, name);
        return disk != nullptr && isMeant(*disk);
    };
    std::vector<std::string> names;
    for (const SimulatedHost::DiskGroup& group : host.groups) {
        // One matching disk is enough, whether cache or capacity. Names that FindDisk can't
        // resolve count as not matching.
        if (!isOneMeant(group.cacheDisk) && std::ranges::none_of(group.capacityDisks, isOneMeant)) continue;
        const Disk* disk = SimulatedHost::FindDisk(host, group.cacheDisk);
        // A group is named after its cache disk. If that disk is absent, "pexa:" and its storage
        // uuid take the place of the name.
        names.push_back(disk->present ? disk->name : "pexa:" + disk->storageUuid);
    }
    return names;
}

}  // namespace

std::vector<std::string> ListGroupsUnderOldKeks() {
    EnterGate("ListGroupsUnderOldKeks");
    const World::Snapshot host = World::Get().Read();
    const std::string kek = SimulatedHost::GetCacheId(host->encryption.kmsClusterId, host->encryption.kekId);
    // Unencrypted disks are left out first, because their key id says nothing about an old key.
    return ListGroups(*host, [&](const Disk& disk) { return disk.encrypted && disk.keyId != kek; });
}

std::vector<std::string> ListEncryptedGroups() {
    EnterGate("ListEncryptedGroups");
    return ListGroups(*World::Get().Read(), [](const Disk& disk) { return disk.encrypted; });
}

}  // namespace KelmCtl::Pexa
