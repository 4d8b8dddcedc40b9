// This host's capacity in disk groups.
#pragma once

#include "provider/capacity/disk_capacity.h"
#include "provider/capacity/followed_cache.h"
#include "provider/capacity/publisher.h"
#include "provider/capacity/update_statistics.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/delayed_work.h"
#include "provider/util/kernel_status.h"

namespace PexaCapacity {

/// What all trackers of this host's capacity do. One sums up its disks from their directory entries, and publishes the
/// sum when it changes enough; zeros while the host holds no data or is being decommissioned. Whatever fails on the way
/// is made up for 60 s later, by reading everything anew.
///
/// Events may come from any thread, with no lock held that the directory or the kernel could need. Those of one entry
/// type, the leading one, say when to begin and to end.
template <class Record, class Disks>
class HostTracker : public CapacityPublisher<Record> {
public:
    void UponQuilmEntryUpdate(uint8_t entryType, const EntryEvent& event);
    /// Reads all entries and publishes.
    void RestoreCapacityCache();
    virtual void Stop() { _repeat.Stop(); }

protected:
    struct Cache {
        Disks disks{};
        bool isWithoutData = false;
        bool isDecommissioned = false;
    };
    /// What follows from an entry that was read. Answers whether anything has changed.
    using Change = std::function<bool(Cache& cache)>;

    HostTracker(uint8_t leadingType, const PublisherSettings& settings,
                const Welmo::Ref<Welmo::Service::Logger>& logger)
        : CapacityPublisher<Record>(settings, logger), _leadingType(leadingType) {}

    /// Reads the entry and what else belongs to it. A failure is noted, and changes nothing.
    virtual Change ReadDiskEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry) = 0;
    virtual Change RemoveDiskEntry(const QUILMEntryHeader& entry) = 0;
    /// The types of the entries that make a disk known.
    virtual std::vector<uint8_t> GetDiskTypes() const = 0;
    virtual Record GetTotals(const Disks& disks) const = 0;

    /// The entry's info, or null after a failure.
    template <class Info>
    std::optional<Info> Retrieve(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    /// This host's entry for the uuid; a default one when there is none.
    template <class Info>
    Info Query(const PEXAUUID& uuid);

    Record GetQuilmCapacityEntry() const override;
    void UponPublishFailure() override { RepeatLater(); }
    /// This host's uuid. Throws PexaCtlException.
    PEXAUUID GetSelfUuid() const;
    void RepeatLater();

    FollowedCache<Cache> _cache;
    std::atomic<uint32_t> _overflowCount{0};

private:
    Change ReadEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    void ReadAll(Cache& cache, PEXAUUID& cluster);
    /// Applies an event and publishes what follows.
    template <class Read>
    void Follow(const PEXAUUID& cluster, const Read& read);
    void CheckAndPublish(const PEXAUUID& cluster);

    const uint8_t _leadingType;
    std::atomic<bool> _isFollowing{false};
    Hostsvc::DelayedWork _repeat{60s};
};

template <class Record, class Disks>
template <class Info>
std::optional<Info> HostTracker<Record, Disks>::Retrieve(const PEXAUUID& cluster, const QUILMEntryHeader& entry) {
    Info info;
    const KELM_ReturnStatus status = RetrieveFullQuilmEntry(entry, cluster, info);
    if (status == KELM_OK) return info;
    this->_logger->Log(Welmo::LEVEL_ERROR, "%1 type: %2 uuid: %3 status: %4", "UponQuilmEntryUpdateOK",
                       QuilmEntryTypeToString(entry.Type()), FormatUuidLogArg(&entry.uuid), KelmStatusToString(status));
    if (IsWorthRepeating(status)) RepeatLater();
    return std::nullopt;
}

template <class Record, class Disks>
template <class Info>
Info HostTracker<Record, Disks>::Query(const PEXAUUID& uuid) {
    Info info;
    const KELM_ReturnStatus status = QueryQuilmEntry(uuid, info);
    if (IsWorthRepeating(status)) RepeatLater();
    return info;
}

/// For disk groups. Fed with DISK, DISK_STATUS (the leading one), DISK_USAGE, HEALTH_STATUS, NODE and NODE_DECOM_STATE.
class HostCapacityTracker : public HostTracker<QuilmHostCapacity, DiskGroupCapacity> {
public:
    explicit HostCapacityTracker(const Welmo::Ref<Welmo::Service::Logger>& logger);

    void UponQuilmEntryUpdate(uint8_t entryType, const EntryEvent& event);
    /// Every 300 s from now on, logs the statistics and looks whether the cluster is encrypted.
    void StartStatistics();
    void Stop() override;

private:
    Change ReadDiskEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry) override;
    Change RemoveDiskEntry(const QUILMEntryHeader& entry) override;
    std::vector<uint8_t> GetDiskTypes() const override { return {QUILM_TYPE_DISK}; }
    QuilmHostCapacity GetTotals(const DiskGroupCapacity& disks) const override { return disks.GetTotals(); }
    void QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const QuilmHostCapacity& record) override;

    Change ReadDisk(const PEXAUUID& uuid, const QuilmDiskEntryInfo& disk);
    template <class Info>
    Change ReadUpdate(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    void PrintCapacityStats();
    /// Plain disks count only in a cluster that isn't encrypted, and no event tells when that changes.
    void FollowClusterEncryption();

    UpdateStatistics _statistics;
    Hostsvc::DelayedWork _statisticsTimer{300s};
};

}  // namespace PexaCapacity
