// Calculates this host's capacity in disk groups, and publishes it. Also contains the base class of all trackers of
// this host's capacity.
#pragma once

#include "provider/capacity/directory_cache.h"
#include "provider/capacity/disk_capacity.h"
#include "provider/capacity/publisher.h"
#include "provider/capacity/update_statistics.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/delayed_work.h"
#include "provider/util/kernel_status.h"

namespace PexaCapacity {

/// The base class of all trackers of this host's capacity. A tracker reads the directory entries of this host's disks,
/// and adds up their capacities. It publishes the sum when the sum has changed enough (see CapacityPublisher). If the
/// host stores no data or is being decommissioned, the tracker publishes zeros. After a failure, it reads all entries
/// again after 60 s.
///
/// The tracker receives the events of several entry types. One of them is the leading type: the first event of its
/// subscription starts the tracker, and the last event stops it.
template <class Record, class Disks>
class HostTracker : public CapacityPublisher<Record> {
public:
    /// Handles an event. This function can be called on any thread, but the caller must not hold a lock that the
    /// directory or the kernel might need.
    void UponQuilmEntryUpdate(uint8_t entryType, const EntryEvent& event);
    /// Reads all entries again, and publishes the sum.
    void RestoreCapacityCache();
    virtual void Stop() { _retry.Stop(); }

protected:
    struct Cache {
        Disks disks{};
        bool isWithoutData = false;
        bool isDecommissioned = false;
    };
    /// A function that changes the cache according to a directory entry. Returns true if the cache has changed.
    using Change = std::function<bool(Cache& cache)>;

    HostTracker(uint8_t leadingType, const PublisherSettings& settings,
                const Welmo::Ref<Welmo::Service::Logger>& logger)
        : CapacityPublisher<Record>(settings, logger), _leadingType(leadingType) {}

    /// Reads an entry of a disk, and further entries if they are needed. Returns the resulting change of the cache. If
    /// the entry can't be read, logs the failure and returns a function that changes nothing.
    virtual Change ReadDiskEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry) = 0;
    /// Returns the change that is necessary because an entry was deleted.
    virtual Change RemoveDiskEntry(const QUILMEntryHeader& entry) = 0;
    /// Returns the types of the directory entries that add disks to the cache.
    virtual std::vector<uint8_t> GetDiskTypes() const = 0;
    virtual Record GetTotals(const Disks& disks) const = 0;

    /// Reads an entry. On failure, returns null, and schedules another attempt if it may succeed.
    template <class Info>
    std::optional<Info> Retrieve(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    /// Reads the entry with this uuid that this host wrote. Returns default values if there is no such entry or it
    /// can't be read. After a failure, schedules another attempt if it may succeed.
    template <class Info>
    Info Query(const PEXAUUID& uuid);

    Record GetQuilmCapacityEntry() const override;
    void UponPublishFailure() override { RetryLater(); }
    /// Returns this host's uuid. Throws PexaCtlException if it is unavailable.
    PEXAUUID GetSelfUuid() const;
    /// Calls RestoreCapacityCache() after 60 s. Does nothing if a call is already scheduled, or if the tracker was
    /// stopped.
    void RetryLater();

    DirectoryCache<Cache> _cache;
    std::atomic<uint32_t> _overflowCount{0};

private:
    Change ReadEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry);
    void ReadAll(Cache& cache, PEXAUUID& cluster);
    /// Updates the cache after an event, and publishes the host's total capacity if it has changed enough. `read` reads
    /// the changed directory entry, and returns the resulting change of the cache.
    template <class Read>
    void ApplyAndPublish(const PEXAUUID& cluster, const Read& read);
    void CheckAndPublish(const PEXAUUID& cluster);

    const uint8_t _leadingType;
    std::atomic<bool> _isStarted{false};
    Hostsvc::DelayedWork _retry{60s};
};

template <class Record, class Disks>
template <class Info>
std::optional<Info> HostTracker<Record, Disks>::Retrieve(const PEXAUUID& cluster, const QUILMEntryHeader& entry) {
    Info info;
    const KELM_ReturnStatus status = RetrieveFullQuilmEntry(entry, cluster, info);
    if (status == KELM_OK) return info;
    this->_logger->Log(Welmo::LEVEL_ERROR, "%1 type: %2 uuid: %3 status: %4", "UponQuilmEntryUpdateOK",
                       QuilmEntryTypeToString(entry.Type()), FormatUuidLogArg(&entry.uuid), KelmStatusToString(status));
    if (IsWorthRetrying(status)) RetryLater();
    return std::nullopt;
}

template <class Record, class Disks>
template <class Info>
Info HostTracker<Record, Disks>::Query(const PEXAUUID& uuid) {
    Info info;
    const KELM_ReturnStatus status = QueryQuilmEntry(uuid, info);
    if (IsWorthRetrying(status)) RetryLater();
    return info;
}

/// Tracks the capacity of this host's disk groups. Needs the events of the entry types DISK, DISK_STATUS (the leading
/// type), DISK_USAGE, HEALTH_STATUS, NODE and NODE_DECOM_STATE.
class HostCapacityTracker : public HostTracker<QuilmHostCapacity, DiskGroupCapacity> {
public:
    explicit HostCapacityTracker(const Welmo::Ref<Welmo::Service::Logger>& logger);

    void UponQuilmEntryUpdate(uint8_t entryType, const EntryEvent& event);
    /// Starts a timer that logs the statistics every 300 s. The timer also checks whether the cluster's encryption was
    /// switched on or off.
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
    /// Reads all entries again if the cluster's encryption was switched on or off, because unencrypted disks don't
    /// contribute to the capacity of an encrypted cluster. This function must be called regularly, because there is no
    /// event for such a change.
    void CheckClusterEncryption();

    UpdateStatistics _statistics;
    Hostsvc::DelayedWork _statisticsTimer{300s};
};

}  // namespace PexaCapacity
