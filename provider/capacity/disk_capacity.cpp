/*
 * Keeps running capacity totals for disk groups and the host by applying the difference each
 * change makes, instead of summing everything again. A disk entry turns its directory records into
 * a contribution. When a disk is added, changed or removed, ApplyDiskChange() compares its
 * contribution before and after and adjusts the group, and ChangeGroup() passes the effect on to
 * the host while the group is healthy. The disk map and the groups' disk lists must name the same
 * disks, because each is used to look up the other.
 */
#include "provider/capacity/disk_capacity.h"

#include <algorithm>

namespace PexaCapacity {

namespace {

constexpr QuilmHostCapacity kNothing{};

bool IsIncluded(const DiskGroupCapacityCacheEntry& group, const DiskCapacityCacheEntry* disk) {
    // Encryption matters only if the group's cluster is encrypted. A null disk counts as not
    // included, so an addition or removal can pass null for the side that doesn't exist.
    return disk != nullptr && disk->isHealthy && (!group.isClusterEncrypted || disk->isEncrypted);
}

}  // namespace

double ComputeDedupRatio(const QuilmDiskStatusInfo& status, const QuilmDiskUsageInfo& usage, bool isDiskGroupDedup,
                         bool isDiskDedup) {
    constexpr double kMaxRatio = 10.0;
    if (!isDiskGroupDedup && !isDiskDedup) return 1.0;
    const uint64_t reserved = usage.physDiskCapacityReserved;
    // The group's counters take precedence if both flags are set.
    const uint64_t pendingWrite = isDiskGroupDedup ? status.dgPendingWrite : status.pendingWrite;
    const uint64_t logical = isDiskGroupDedup ? status.dgLogicalCapacityUsed + status.dgPendingDelete
                                              : status.logicalCapacityUsed + status.pendingDelete;
    const uint64_t physical = status.physDiskCapacityUsed - reserved - pendingWrite;
    // Reserved space and pending writes are taken off both sizes: logical 530, physical 130,
    // pending 10 and reserved 20 give 500 / 100 = 5. The lower limit of 1 for the divisor prevents
    // a division by zero.
    const double ratio =
        static_cast<double>(logical - reserved - pendingWrite) / std::max(static_cast<double>(physical), 1.0);
    return std::clamp(ratio, 1.0, kMaxRatio);
}

DiskCapacityCacheEntry::DiskCapacityCacheEntry(const QuilmDiskEntryInfo& disk, const QuilmDiskHealthInfo& health,
                                               const QuilmDiskStatusInfo& status, const QuilmDiskUsageInfo& usage)
    : group(disk.ssdUuid),
      isDiskGroupDedup(disk.isDiskGroupDedup),
      isDiskDedup(disk.isDiskDedup),
      isEncrypted(disk.isEncrypted) {
    Update(disk);
    Update(health);
    // The last two calls each compute the transient space again, so the final result uses both the
    // status and the usage.
    Update(status);
    Update(usage);
}

void DiskCapacityCacheEntry::Update(const QuilmDiskEntryInfo& disk) {
    capacity.totalRawCapacity = disk.capacity;
    capacity.totalLogicalCapacity = disk.logicalCapacity;
    capacity.dedupMetadataSize = disk.dedupMetadata;
}

void DiskCapacityCacheEntry::Update(const QuilmDiskStatusInfo& status) {
    _status = status;
    capacity.usedRawCapacity = status.capacityUsed;
    capacity.usedLogicalCapacity = status.logicalCapacityUsed;
    ComputeTransientSpace();
}

void DiskCapacityCacheEntry::Update(const QuilmDiskUsageInfo& usage) {
    _usage = usage;
    capacity.logicalFSOverhead = usage.diskLogicalFSOverhead;
    capacity.blkAttrOverhead = usage.diskBlkAttrOverhead;
    ComputeTransientSpace();
}

void DiskCapacityCacheEntry::ComputeTransientSpace() {
    capacity.totalTransientSpace = isDiskGroupDedup ? _usage.dgTransientCapacityUsed : _usage.diskTransientCapacityUsed;
    capacity.physicalTransientSpace = capacity.totalTransientSpace;
    // Without deduplication, both values stay equal. Otherwise the quotient is rounded down, so a
    // transient space of 30 with a ratio of 4 gives 7.
    if (!isDiskGroupDedup && !isDiskDedup) return;
    const double ratio = ComputeDedupRatio(_status, _usage, isDiskGroupDedup, isDiskDedup);
    capacity.physicalTransientSpace = static_cast<uint64_t>(static_cast<double>(capacity.totalTransientSpace) / ratio);
}

// The pointer leads into the map, so it is valid only until the disk is removed or replaced, or
// its group is.
const DiskCapacityCacheEntry* DiskGroupCapacity::FindDisk(const PEXAUUID& uuid) const {
    const auto disk = _disks.find(uuid);
    return disk == _disks.end() ? nullptr : &disk->second;
}

std::vector<std::pair<PEXAUUID, bool>> DiskGroupCapacity::ListClusterEncryption() const {
    std::vector<std::pair<PEXAUUID, bool>> groups;
    groups.reserve(_groups.size());
    for (const auto& [uuid, group] : _groups) groups.emplace_back(uuid, group.isClusterEncrypted);
    return groups;
}

template <class Change>
void DiskGroupCapacity::ChangeGroup(DiskGroupCapacityCacheEntry& group, Change change) {
    // This must be a copy, because `change` modifies the group in place. If a group with a
    // capacity of 100 becomes unhealthy, the host loses 100. If it is unhealthy before and after,
    // the host's totals stay the same, but the group's own totals can still change.
    const QuilmHostCapacity before = group.isHealthy ? group.totals : kNothing;
    change();
    AddDifference(_totals, before, group.isHealthy ? group.totals : kNothing);
}

void DiskGroupCapacity::ApplyDiskChange(DiskGroupCapacityCacheEntry& group, const DiskCapacityCacheEntry* before,
                                        const DiskCapacityCacheEntry* after) {
    const bool wasIncluded = IsIncluded(group, before);
    const bool isIncluded = IsIncluded(group, after);
    // After this check at least one side is included, so the pointer chosen below can't be null.
    if (!wasIncluded && !isIncluded) return;
    ChangeGroup(group, [&] {
        // Saved first, because AddDifference() treats these fields like the others. Removing one
        // of two disks that both report 30 would leave 0, although the other disk still reports
        // 30.
        const uint64_t transient = group.totals.totalTransientSpace;
        const uint64_t physicalTransient = group.totals.physicalTransientSpace;
        AddDifference(group.totals, wasIncluded ? before->capacity : kNothing, isIncluded ? after->capacity : kNothing);
        if (!(isIncluded ? after : before)->isDiskGroupDedup) return;
        // If the whole group is deduplicated, each disk reports the transient space of the whole group. So the total is
        // this value, not the sum of the disks' values.
        const bool hasHealthyDisk =
            std::ranges::any_of(group.disks, [&](const PEXAUUID& uuid) { return _disks.at(uuid).isHealthy; });
        // An included disk brings the latest value for the group. If the disk drops out, the saved
        // value stays as long as another disk in the list is healthy.
        group.totals.totalTransientSpace = isIncluded       ? after->capacity.totalTransientSpace
                                           : hasHealthyDisk ? transient
                                                            : 0;
        group.totals.physicalTransientSpace = isIncluded       ? after->capacity.physicalTransientSpace
                                              : hasHealthyDisk ? physicalTransient
                                                               : 0;
    });
}

void DiskGroupCapacity::AddGroup(const PEXAUUID& uuid, bool isClusterEncrypted, bool isHealthy) {
    // Takes the old group's share off the host's totals first. Its disks are dropped too and must
    // be added again.
    RemoveGroup(uuid);
    _groups[uuid] = {.isClusterEncrypted = isClusterEncrypted, .isHealthy = isHealthy};
}

void DiskGroupCapacity::AddDisk(const PEXAUUID& uuid, const DiskCapacityCacheEntry& disk) {
    RemoveDisk(uuid);
    const DiskCapacityCacheEntry& added = _disks.emplace(uuid, disk).first->second;
    DiskGroupCapacityCacheEntry& group = _groups.at(disk.group);
    group.disks.push_back(uuid);
    ApplyDiskChange(group, nullptr, &added);
}

void DiskGroupCapacity::UpdateGroupHealth(const PEXAUUID& uuid, bool isHealthy) {
    const auto group = _groups.find(uuid);
    if (group == _groups.end()) return;
    ChangeGroup(group->second, [&] { group->second.isHealthy = isHealthy; });
}

void DiskGroupCapacity::RemoveDisk(const PEXAUUID& uuid) {
    const auto disk = _disks.extract(uuid);
    if (disk.empty()) return;
    DiskGroupCapacityCacheEntry& group = _groups.at(disk.mapped().group);
    // The uuid must leave the list before ApplyDiskChange() runs, which looks up each listed disk
    // with at() and would throw for this one. The extracted node keeps the disk's data alive until
    // then.
    std::erase(group.disks, uuid);
    ApplyDiskChange(group, &disk.mapped(), nullptr);
}

void DiskGroupCapacity::RemoveGroup(const PEXAUUID& uuid) {
    const auto group = _groups.find(uuid);
    if (group == _groups.end()) return;
    // Marking the group unhealthy subtracts its whole share at once, so its disks can be erased
    // without adjusting totals one by one.
    ChangeGroup(group->second, [&] { group->second.isHealthy = false; });
    for (const PEXAUUID& disk : group->second.disks) _disks.erase(disk);
    _groups.erase(group);
}

}  // namespace PexaCapacity
