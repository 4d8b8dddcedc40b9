/*
 * Turns directory entries of this host's disks into changes to the cached capacities, and writes
 * the host's record to the directory. The handlers work in two steps: they first read what they
 * need, then return a function that applies it to the cache and tells whether there was something
 * to apply. A tier entry can add a disk, while health and status entries only update disks that
 * are already cached. The cache adjusts its totals with each change.
 */
#include "provider/capacity/single_tier_tracker.h"

#include "platform/kernel_control/cluster_entries.h"

namespace PexaCapacity {

namespace {

using Disk = SingleTierCapacity::Disk;

void Update(Disk& disk, const QuilmDiskHealthInfo& health) { disk.isHealthy = health.isHealthy; }
void Update(Disk& disk, const QuilmDiskCapacityTierInfo& tier) { disk.capacity.totalRawCapacity = tier.capacity; }
// Counts the whole disk as used, both raw and logical. The status overload for this tier therefore
// sets only the transient space and leaves these numbers alone.
void Update(Disk& disk, const QuilmDiskPerfTierInfo& tier) {
    disk.capacity.totalRawCapacity = disk.capacity.usedRawCapacity = disk.capacity.usedLogicalCapacity = tier.capacity;
}
void Update(Disk& disk, const QuilmDiskCapacityTierStatusInfo& status) {
    disk.capacity.usedRawCapacity = status.capacityUsed;
    disk.capacity.usedLogicalCapacity = status.logicalDataCapacityUsed;
    disk.capacity.physicalTransientSpace = status.transientCapacity;
}
void Update(Disk& disk, const QuilmDiskPerfTierStatusInfo& status) {
    disk.capacity.physicalTransientSpace = status.transientCapacity;
}

}  // namespace

HostCapacityTrackerSingleTier::HostCapacityTrackerSingleTier(const Welmo::Ref<Welmo::Service::Logger>& logger)
    : HostTracker(QUILM_TYPE_DISK_CAPACITY_TIER_STATUS,
                  {"hostCapacitySingleTierUpdateTimeout", "hostCapacitySingleTierUpdateThreshold",
                   "hostCapacitySingleTierUpdateAbsoluteValue"},
                  logger) {}

void HostCapacityTrackerSingleTier::QuilmUpdateCapacityEntry(const PEXAUUID& cluster,
                                                             const QuilmHostCapacitySingleTier& record) {
    KelmCtl::Pexa::PexaUtil::UpdateHostCapacitySingleTier(GetSelfUuid(), cluster, record);
}

template <class Info>
HostCapacityTrackerSingleTier::Change HostCapacityTrackerSingleTier::ReadUpdate(const PEXAUUID& cluster,
                                                                                const QUILMEntryHeader& entry) {
    const std::optional<Info> info = Retrieve<Info>(cluster, entry);
    return [info, uuid = entry.uuid](Cache& cache) {
        // Change() would add an unknown disk, so that case must be ruled out first.
        if (!info || !cache.disks.Has(uuid)) return false;
        cache.disks.Change(uuid, [&](Disk& disk) { Update(disk, *info); });
        return true;
    };
}

template <class Info, class StatusInfo>
HostCapacityTrackerSingleTier::Change HostCapacityTrackerSingleTier::ReadTier(const PEXAUUID& cluster,
                                                                              const QUILMEntryHeader& entry) {
    const std::optional<Info> tier = Retrieve<Info>(cluster, entry);
    if (!tier) return [](Cache&) { return false; };
    Disk added;
    // A new disk needs its health and status now, because ReadUpdate() drops their events while
    // the disk isn't in the cache.
    Update(added, Query<QuilmDiskHealthInfo>(entry.uuid));
    Update(added, Query<StatusInfo>(entry.uuid));
    return [added, tier, uuid = entry.uuid](Cache& cache) {
        // Must be asked before Change(), which inserts the disk.
        const bool isKnown = cache.disks.Has(uuid);
        cache.disks.Change(uuid, [&](Disk& disk) {
            // A known disk keeps its cached health and status. Only a new one starts from the
            // queried values, and the tier's capacity is set on top in both cases. If a healthy
            // disk grows from 100 to 120, the total rises by 20.
            if (!isKnown) disk = added;
            Update(disk, *tier);
        });
        return true;
    };
}

HostCapacityTrackerSingleTier::Change HostCapacityTrackerSingleTier::ReadDiskEntry(const PEXAUUID& cluster,
                                                                                   const QUILMEntryHeader& entry) {
    switch (entry.Type()) {
        case QUILM_TYPE_HEALTH_STATUS:
            return ReadUpdate<QuilmDiskHealthInfo>(cluster, entry);
        case QUILM_TYPE_DISK_CAPACITY_TIER:
            return ReadTier<QuilmDiskCapacityTierInfo, QuilmDiskCapacityTierStatusInfo>(cluster, entry);
        case QUILM_TYPE_DISK_PERF_TIER:
            return ReadTier<QuilmDiskPerfTierInfo, QuilmDiskPerfTierStatusInfo>(cluster, entry);
        case QUILM_TYPE_DISK_CAPACITY_TIER_STATUS:
            return ReadUpdate<QuilmDiskCapacityTierStatusInfo>(cluster, entry);
        case QUILM_TYPE_DISK_PERF_TIER_STATUS:
            return ReadUpdate<QuilmDiskPerfTierStatusInfo>(cluster, entry);
        default:
            return [](Cache&) { return false; };
    }
}

// Only the removal of a tier entry removes the disk; losing a health or status entry leaves the
// cached values as they are. A second removal finds no disk, and its change returns false.
HostCapacityTrackerSingleTier::Change HostCapacityTrackerSingleTier::RemoveDiskEntry(const QUILMEntryHeader& entry) {
    const bool isDisk = entry.Type() == QUILM_TYPE_DISK_CAPACITY_TIER || entry.Type() == QUILM_TYPE_DISK_PERF_TIER;
    return [isDisk, uuid = entry.uuid](Cache& cache) {
        if (!isDisk || !cache.disks.Has(uuid)) return false;
        cache.disks.Remove(uuid);
        return true;
    };
}

}  // namespace PexaCapacity
