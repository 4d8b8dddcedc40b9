// This host's capacity in the single-tier storage pool.
#pragma once

#include "provider/capacity/host_tracker.h"

namespace PexaCapacity {

/// The host's pool disks, and the sum over the healthy ones. Pure, without a lock.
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
    /// Changes the disk, a new one if need be.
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

/// Fed with DISK_CAPACITY_TIER, DISK_CAPACITY_TIER_STATUS (the leading one), DISK_PERF_TIER, DISK_PERF_TIER_STATUS,
/// HEALTH_STATUS, NODE and NODE_DECOM_STATE. A disk of the performance tier counts as completely used.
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

    /// A tier's entry makes a disk known; then its health and status entries are read too.
    template <class Info, class StatusInfo>
    Change ReadTier(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    template <class Info>
    Change ReadUpdate(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
};

}  // namespace PexaCapacity
