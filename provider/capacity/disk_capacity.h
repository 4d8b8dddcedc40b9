// What a host's disks and disk groups add to its capacity. Pure: asks nobody, and has no lock.
#pragma once

#include <atomic>
#include <map>
#include <vector>

#include "provider/capacity/capacity_records.h"
#include "provider/capacity/entry_readers.h"

namespace PexaCapacity {

/// How many objects of a class live in the process, copies included.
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

    // Disk group, dedup and encryption stay as they were when the disk came.
    void Update(const QuilmDiskEntryInfo& disk);
    void Update(const QuilmDiskHealthInfo& health) { isHealthy = health.isHealthy; }
    void Update(const QuilmDiskStatusInfo& status);
    void Update(const QuilmDiskUsageInfo& usage);

    PEXAUUID group;
    bool isDiskGroupDedup;
    bool isDiskDedup;
    bool isEncrypted;
    bool isHealthy = false;
    QuilmHostCapacity capacity{};  // what it adds while it counts

private:
    void ComputeTransientSpace();

    QuilmDiskStatusInfo _status;
    QuilmDiskUsageInfo _usage;
    LiveCount<DiskCapacityCacheEntry> _live;
};

struct DiskGroupCapacityCacheEntry {
    std::vector<PEXAUUID> disks{};  // in the order in which they came
    bool isClusterEncrypted = false;
    bool isHealthy = false;
    QuilmHostCapacity totals{};  // also while the group isn't healthy
    LiveCount<DiskGroupCapacityCacheEntry> live{};
};

/// How many times more data a deduplicating disk holds than it stores: 1 to 10.
double ComputeDedupRatio(const QuilmDiskStatusInfo& status, const QuilmDiskUsageInfo& usage, bool isDiskGroupDedup,
                         bool isDiskDedup);

/// This host's disks in disk groups, and their sum.
class DiskGroupCapacity {
public:
    const DiskCapacityCacheEntry* FindDisk(const PEXAUUID& uuid) const;
    bool HasGroup(const PEXAUUID& uuid) const { return _groups.contains(uuid); }
    /// Whether one of the groups came while the cluster was encrypted, or while it was not.
    bool HasGroupFrom(bool isClusterEncrypted) const;

    void AddGroup(const PEXAUUID& uuid, bool isClusterEncrypted, bool isHealthy);
    /// Replaces a disk of the same uuid. Its group is there.
    void AddDisk(const PEXAUUID& uuid, const DiskCapacityCacheEntry& disk);
    /// A disk that isn't there changes nothing, here and below.
    template <class Info>
    void UpdateDisk(const PEXAUUID& uuid, const Info& info);
    void UpdateGroupHealth(const PEXAUUID& uuid, bool isHealthy);
    /// The group stays, also without disks.
    void RemoveDisk(const PEXAUUID& uuid);
    void RemoveGroup(const PEXAUUID& uuid);

    /// The sum over the healthy groups.
    const QuilmHostCapacity& GetTotals() const { return _totals; }
    size_t GetDiskCount() const { return _disks.size(); }
    size_t GetGroupCount() const { return _groups.size(); }

private:
    template <class Change>
    void ChangeGroup(DiskGroupCapacityCacheEntry& group, Change change);
    /// What the disk's change does to its group's totals; null for a disk that wasn't or isn't there any more.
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
