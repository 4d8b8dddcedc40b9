// Calculates how much the disks and disk groups of a host contribute to its capacity. This code doesn't read the
// directory. It has no locks, so the caller must synchronize all access.
#pragma once

#include <atomic>
#include <map>
#include <utility>
#include <vector>

#include "provider/capacity/capacity_records.h"
#include "provider/capacity/entry_readers.h"

namespace PexaCapacity {

/// Counts how many objects of a class exist in this process, including copies. To use it, add a member of type
/// LiveCount<Class> to the class.
template <class Class>
class LiveCount {
public:
    LiveCount() { ++_count; }
    LiveCount(const LiveCount&) { ++_count; }
    LiveCount& operator=(const LiveCount&) = default;
    ~LiveCount() { --_count; }
    static uint32_t Get() { return _count; }

private:
    static inline std::atomic<uint32_t> _count{0};
};

struct DiskCapacityCacheEntry {
    DiskCapacityCacheEntry(const QuilmDiskEntryInfo& disk, const QuilmDiskHealthInfo& health,
                           const QuilmDiskStatusInfo& status, const QuilmDiskUsageInfo& usage);

    // Updates the disk's sizes. The disk's group, deduplication and encryption are only set when the disk is added.
    void Update(const QuilmDiskEntryInfo& disk);
    void Update(const QuilmDiskHealthInfo& health) { isHealthy = health.isHealthy; }
    void Update(const QuilmDiskStatusInfo& status);
    void Update(const QuilmDiskUsageInfo& usage);

    PEXAUUID group;
    bool isDiskGroupDedup;
    bool isDiskDedup;
    bool isEncrypted;
    bool isHealthy = false;
    QuilmHostCapacity capacity{};  // what the disk contributes if it is included in the totals

private:
    void ComputeTransientSpace();

    QuilmDiskStatusInfo _status;
    QuilmDiskUsageInfo _usage;
    LiveCount<DiskCapacityCacheEntry> _live;
};

struct DiskGroupCapacityCacheEntry {
    std::vector<PEXAUUID> disks{};  // in the order in which they were added
    bool isClusterEncrypted = false;
    bool isHealthy = false;
    QuilmHostCapacity totals{};  // the sum of the disks that contribute, kept even while the group is unhealthy
    LiveCount<DiskGroupCapacityCacheEntry> live{};
};

/// Returns the deduplication ratio of a disk: the size of its data before deduplication, divided by the space that the
/// data needs on the disk. The result is limited to the range from 1 to 10. It is 1 without deduplication.
double ComputeDedupRatio(const QuilmDiskStatusInfo& status, const QuilmDiskUsageInfo& usage, bool isDiskGroupDedup,
                         bool isDiskDedup);

/// The disk groups of this host with their disks, and the sum of their capacities.
class DiskGroupCapacity {
public:
    const DiskCapacityCacheEntry* FindDisk(const PEXAUUID& uuid) const;
    bool HasGroup(const PEXAUUID& uuid) const { return _groups.contains(uuid); }
    /// Returns the uuids of all disk groups, and whether the cluster was encrypted when each group was added.
    std::vector<std::pair<PEXAUUID, bool>> ListClusterEncryption() const;

    void AddGroup(const PEXAUUID& uuid, bool isClusterEncrypted, bool isHealthy);
    /// Adds a disk, or replaces the disk with the same uuid. The disk's group must already exist.
    void AddDisk(const PEXAUUID& uuid, const DiskCapacityCacheEntry& disk);
    /// Updates a disk with information from one of its directory entries. Does nothing if the disk is unknown.
    template <class Info>
    void UpdateDisk(const PEXAUUID& uuid, const Info& info);
    /// Does nothing if the group is unknown.
    void UpdateGroupHealth(const PEXAUUID& uuid, bool isHealthy);
    /// Removes a disk, but keeps its group, even if this was the group's last disk. Does nothing if the disk is
    /// unknown.
    void RemoveDisk(const PEXAUUID& uuid);
    /// Removes a group and all its disks. Does nothing if the group is unknown.
    void RemoveGroup(const PEXAUUID& uuid);

    /// Returns the total capacity of all healthy groups.
    const QuilmHostCapacity& GetTotals() const { return _totals; }
    size_t GetDiskCount() const { return _disks.size(); }
    size_t GetGroupCount() const { return _groups.size(); }

private:
    /// Calls `change`, which may change the group's health and totals, and updates the host's totals accordingly.
    template <class Change>
    void ChangeGroup(DiskGroupCapacityCacheEntry& group, Change change);
    /// Updates the totals after a disk was added, changed or removed. `before` is null if the disk was added, and
    /// `after` is null if it was removed.
    void ApplyDiskChange(DiskGroupCapacityCacheEntry& group, const DiskCapacityCacheEntry* before,
                         const DiskCapacityCacheEntry* after);

    std::map<PEXAUUID, DiskCapacityCacheEntry> _disks;
    std::map<PEXAUUID, DiskGroupCapacityCacheEntry> _groups;
    QuilmHostCapacity _totals{};
};

template <class Info>
void DiskGroupCapacity::UpdateDisk(const PEXAUUID& uuid, const Info& info) {
    const auto disk = _disks.find(uuid);
    if (disk == _disks.end()) return;
    const DiskCapacityCacheEntry before = disk->second;
    disk->second.Update(info);
    ApplyDiskChange(_groups.at(before.group), &before, &disk->second);
}

}  // namespace PexaCapacity
