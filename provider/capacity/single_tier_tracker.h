// Calculates this host's capacity in a storage pool, and publishes it.
#pragma once

#include "provider/capacity/host_tracker.h"

namespace PexaCapacity {

/// The disks that this host has in the storage pool, and the sum of the healthy disks' capacities. This class has no
/// lock, so the caller must synchronize all access.
class SingleTierCapacity {
public:
    struct Disk {
        bool isHealthy = false;
        QuilmHostCapacitySingleTier capacity{};
    };

    bool Has(const PEXAUUID& uuid) const { return _disks.contains(uuid); }
    void Set(const PEXAUUID& uuid, const Disk& disk) {
        Change(uuid, [&](Disk& known) { known = disk; });
    }
    /// Calls `change` with the disk, and updates the sum. Adds the disk first if it is unknown.
    template <class Function>
    void Change(const PEXAUUID& uuid, const Function& change) {
        Disk& disk = _disks[uuid];
        const QuilmHostCapacitySingleTier before = Count(disk);
        change(disk);
        AddDifference(_totals, before, Count(disk));
    }
    void Remove(const PEXAUUID& uuid) {
        Set(uuid, {});
        _disks.erase(uuid);
    }
    const QuilmHostCapacitySingleTier& GetTotals() const { return _totals; }

private:
    static QuilmHostCapacitySingleTier Count(const Disk& disk) {
        return disk.isHealthy ? disk.capacity : QuilmHostCapacitySingleTier{};
    }

    std::map<PEXAUUID, Disk> _disks;
    QuilmHostCapacitySingleTier _totals{};
};

/// Tracks the capacity of this host's disks in the storage pool. Needs the events of the entry types
/// DISK_CAPACITY_TIER, DISK_CAPACITY_TIER_STATUS (the leading type), DISK_PERF_TIER, DISK_PERF_TIER_STATUS,
/// HEALTH_STATUS, NODE and NODE_DECOM_STATE. Disks of the performance tier are always reported as completely used.
class HostCapacityTrackerSingleTier : public HostTracker<QuilmHostCapacitySingleTier, SingleTierCapacity> {
public:
    explicit HostCapacityTrackerSingleTier(const Welmo::Ref<Welmo::Service::Logger>& logger);

private:
    Change ReadDiskEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry) override;
    Change RemoveDiskEntry(const QUILMEntryHeader& entry) override;
    std::vector<uint8_t> GetDiskTypes() const override {
        return {QUILM_TYPE_DISK_CAPACITY_TIER, QUILM_TYPE_DISK_PERF_TIER};
    }
    QuilmHostCapacitySingleTier GetTotals(const SingleTierCapacity& disks) const override { return disks.GetTotals(); }
    void QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const QuilmHostCapacitySingleTier& record) override;

    /// Reads the entry that adds a disk to one of the two tiers. Also reads the disk's health and status entries, which
    /// are needed if the disk is new.
    template <class Info, class StatusInfo>
    Change ReadTier(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    /// Reads an entry that updates a disk. The change does nothing if the disk is unknown.
    template <class Info>
    Change ReadUpdate(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
};

}  // namespace PexaCapacity
