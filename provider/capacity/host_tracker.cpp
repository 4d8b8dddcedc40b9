/*
 * Keeps a picture of this host's disks in step with the directory, and has the resulting totals
 * published. An event is handled in two steps: ReadEntry() or RemoveDiskEntry() returns a Change,
 * which is then applied to the cache, and CheckAndPublish() follows if something changed.
 * RestoreCapacityCache() instead reads everything through ReadAll() when a subscription starts,
 * after an overflow, after a change of the cluster's encryption, and as the delayed second attempt
 * after failures. HostTracker holds this common flow, and HostCapacityTracker adds disks, disk
 * groups and statistics.
 */
#include "provider/capacity/host_tracker.h"

#include <algorithm>
#include <cstdio>

#include "platform/directory/quilm.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/switches.h"
#include "provider/capacity/single_tier_tracker.h"
#include "provider/directory/entries.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace PexaCapacity {

using HostCtl::Lib::Pexa::PexaCtlException;
using Welmo::Ref;

template <class Record, class Disks>
void HostTracker<Record, Disks>::RetryLater() {
    // The delayed function holds a Ref instead of a bare `this`, because it runs long after this
    // call has returned. Without the check of _isStarted, a failure noticed after the leading
    // subscription has ended could fill the cleared cache again.
    if (_isStarted) _retry.Request([self = Ref<HostTracker>(this)] { self->RestoreCapacityCache(); });
}

template <class Record, class Disks>
PEXAUUID HostTracker<Record, Disks>::GetSelfUuid() const {
    PEXAUUID uuid{};
    const KELM_ReturnStatus status = QUILM_GetSelfUUID(&uuid);
    if (status == KELM_OK) return uuid;
    this->_logger->Log(Welmo::LEVEL_ERROR, "%1 Unable to get self uuid: %2", "QuilmUpdateCapacityEntry",
                       KelmStatusToString(status));
    throw PexaCtlException(KelmStatusToString(status));
}

template <class Record, class Disks>
Record HostTracker<Record, Disks>::GetQuilmCapacityEntry() const {
    return _cache.Read([this](const Cache& cache) {
        // The disks stay in the cache while zeros are reported. When the flags are cleared again,
        // the totals are available without reading the disks anew.
        return cache.isWithoutData || cache.isDecommissioned ? Record{} : GetTotals(cache.disks);
    });
}

template <class Record, class Disks>
void HostTracker<Record, Disks>::CheckAndPublish(const PEXAUUID& cluster) {
    try {
        this->CheckAndPublishQuilmCapacityEntry(cluster, false);
    } catch (const std::exception& e) {  // thrown if an option can't be read
        this->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
        RetryLater();
    }
}

template <class Record, class Disks>
template <class Read>
void HostTracker<Record, Disks>::ApplyAndPublish(const PEXAUUID& cluster, const Read& read) {
    try {
        if (_cache.Update(read)) CheckAndPublish(cluster);
    } catch (const std::exception& e) {  // thrown if the kernel doesn't respond
        this->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
        RetryLater();
    }
}

template <class Record, class Disks>
void HostTracker<Record, Disks>::UponQuilmEntryUpdate(uint8_t entryType, const EntryEvent& event) {
    const auto& [entry, cluster, status] = event;
    switch (status) {
        case KELM_IS_ENABLED:
            // Subscriptions may start in any order. If NODE comes before the leading type, nothing
            // is read yet; the leading type then reads everything, and each later one reads it
            // again.
            if (entryType == _leadingType) _isStarted = true;
            // Read everything again whenever another subscription starts, because it reports no events for entries that
            // already exist.
            if (_isStarted) RestoreCapacityCache();
            return;
        case KELM_IS_DISABLED:
            if (entryType != _leadingType) return;
            // Clear the flag before cancelling. In the opposite order, a RetryLater() on another
            // thread could still see it set after Cancel() and schedule a new read.
            _isStarted = false;
            _retry.Cancel();
            _cache.Clear();
            return this->Reset();
        case KELM_EOVERFLOW:
            this->_logger->Log(Welmo::LEVEL_ERROR, "%1 overflow: %2", "UponQuilmEntryUpdate",
                               KelmStatusToString(status));
            ++_overflowCount;
            return RestoreCapacityCache();
        case KELM_OK:
            this->_logger->Log(Welmo::LEVEL_VERBOSE, "%1 type: %2 uuid: %3 skip: %4", "UponQuilmEntryUpdateOK",
                               QuilmEntryTypeToString(entryType), FormatUuidLogArg(&entry->uuid), false);
            return ApplyAndPublish(
                cluster, [this, cluster = event.cluster, header = *entry] { return ReadEntry(cluster, header); });
        case KELM_NOT_FOUND:
            if (entry == nullptr) return;
            this->_logger->Log(Welmo::LEVEL_VERBOSE, "%1 type: %2 uuid: %3", "UponQuilmEntryUpdateNotFound",
                               QuilmEntryTypeToString(entryType), FormatUuidLogArg(&entry->uuid));
            // Either the host is back in service, or its decommission entry is about to be written again. Reading
            // everything later gives the right result in both cases.
            if (entry->Type() == QUILM_TYPE_NODE_DECOM_STATE) return RetryLater();
            return ApplyAndPublish(cluster, [this, header = *entry] { return RemoveDiskEntry(header); });
        default:
            return;
    }
}

template <class Record, class Disks>
typename HostTracker<Record, Disks>::Change HostTracker<Record, Disks>::ReadEntry(const PEXAUUID& cluster,
                                                                                  const QUILMEntryHeader& entry) {
    if (entry.Type() == QUILM_TYPE_NODE) {
        const auto node = Retrieve<QuilmNodeTypeInfo>(cluster, entry);
        // std::exchange() stores the new flag and returns the old one. If true replaces false, the
        // result is true and the totals are checked; if the same event comes again, nothing has
        // changed. If the entry couldn't be read, `node` is null and the old flag stays.
        return [node](Cache& cache) {
            return node && std::exchange(cache.isWithoutData, node->nodeTypeFlag) != node->nodeTypeFlag;
        };
    }
    if (entry.Type() == QUILM_TYPE_NODE_DECOM_STATE) {
        const auto node = Retrieve<QuilmNodeDecommissionInfo>(cluster, entry);
        return [node](Cache& cache) {
            return node && std::exchange(cache.isDecommissioned, node->isDecomStateSet) != node->isDecomStateSet;
        };
    }
    return ReadDiskEntry(cluster, entry);
}

template <class Record, class Disks>
void HostTracker<Record, Disks>::ReadAll(Cache& cache, PEXAUUID& cluster) {
    constexpr const char* kName = "RestoreCapacityCache";
    const PEXAUUID self = GetSelfUuid();
    // The node entry comes first because its walk also supplies `cluster`, which the reads below
    // and the final publishing need. So a failure here throws, while a failed walk further down
    // only causes a warning and another attempt.
    HeaderWalk node(EntryOf(QUILM_TYPE_NODE, self), &cluster);
    if (const KELM_ReturnStatus status = node.Find()) {
        throw PexaCtlException(
            Welmo::Format("%1 Failed to find quilm node entry: %2", kName, KelmStatusToString(status)));
    }
    ReadEntry(cluster, *node)(cache);

    HeaderWalk decommission(OwnEntry(QUILM_TYPE_NODE_DECOM_STATE, self));
    if (decommission.Next()) {
        ReadEntry(cluster, *decommission)(cache);
    } else if (const KELM_ReturnStatus status = decommission.GetStatus()) {
        this->_logger->Log(Welmo::LEVEL_WARNING, "%1 Failed to find quilm node_decomm_state entry: %2", kName,
                           KelmStatusToString(status));
        RetryLater();
    }

    for (const uint8_t type : GetDiskTypes()) {
        HeaderWalk disks(OwnEntries(type));
        while (disks.Next()) ReadDiskEntry(cluster, *disks)(cache);
        // Next() also returns false when the walk breaks off. The disks read so far stay in the
        // cache, and the retry scheduled below reads everything again.
        const KELM_ReturnStatus status = disks.GetStatus();
        if (status == KELM_OK) continue;
        const char* what = type == QUILM_TYPE_DISK                 ? "disk"
                           : type == QUILM_TYPE_DISK_CAPACITY_TIER ? "disk capacity"
                                                                   : "disk perf";
        this->_logger->Log(Welmo::LEVEL_WARNING, "%1 Failed in traversing quilm %2 entry: %3", kName, what,
                           KelmStatusToString(status));
        RetryLater();
    }
}

template <class Record, class Disks>
void HostTracker<Record, Disks>::RestoreCapacityCache() {
    PEXAUUID cluster{};
    try {
        // ReadAll() fills `cluster` through the reference, so it may be used only after Rebuild()
        // has returned true. On false, this call neither resets nor publishes anything.
        if (!_cache.Rebuild([&](Cache& cache) { ReadAll(cache, cluster); })) return;
    } catch (const std::exception& e) {
        this->_logger->Log(Welmo::LEVEL_ERROR, "%1", e);
        return RetryLater();
    }
    this->Reset();
    CheckAndPublish(cluster);
}

// Each combination of record and disks that a tracker derives from must be instantiated here,
// because the member functions are defined in this file. Only Retrieve() and Query() are templates
// in the header, for the Info structures of each tracker.
template class HostTracker<QuilmHostCapacity, DiskGroupCapacity>;
template class HostTracker<QuilmHostCapacitySingleTier, SingleTierCapacity>;

HostCapacityTracker::HostCapacityTracker(const Ref<Welmo::Service::Logger>& logger)
    : HostTracker(QUILM_TYPE_DISK_STATUS,
                  {"hostCapacityUpdateTimeout", "hostCapacityUpdateThreshold", "hostCapacityUpdateAbsoluteValue"},
                  logger) {}

void HostCapacityTracker::Stop() {
    HostTracker::Stop();
    _statisticsTimer.Stop();
}

void HostCapacityTracker::QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const QuilmHostCapacity& record) {
    KelmCtl::Pexa::PexaUtil::UpdateHostCapacity(GetSelfUuid(), cluster, record);
}

// Hides the function of the base class, which isn't virtual, so a call through a HostTracker
// reference would skip the statistics. `timer` is destroyed after the base call and thus spans the
// whole handling of the event.
void HostCapacityTracker::UponQuilmEntryUpdate(uint8_t entryType, const EntryEvent& event) {
    std::optional<QuilmUpdateTimer> timer;
    if (event.status == KELM_OK || event.status == KELM_NOT_FOUND || event.status == KELM_EOVERFLOW) {
        timer.emplace(_statistics, entryType, event.status);
    }
    HostTracker::UponQuilmEntryUpdate(entryType, event);
}

template <class Info>
HostCapacityTracker::Change HostCapacityTracker::ReadUpdate(const PEXAUUID& cluster, const QUILMEntryHeader& entry) {
    const std::optional<Info> info = Retrieve<Info>(cluster, entry);
    // The disk is looked up when the change is applied, not when the entry is read. An update for
    // an unknown disk can be dropped: if DISK_STATUS arrives before DISK, ReadDisk() queries the
    // status itself once the DISK event comes.
    return [info, uuid = entry.uuid](Cache& cache) {
        if (!info || cache.disks.FindDisk(uuid) == nullptr) return false;
        cache.disks.UpdateDisk(uuid, *info);
        return true;
    };
}

HostCapacityTracker::Change HostCapacityTracker::ReadDiskEntry(const PEXAUUID& cluster, const QUILMEntryHeader& entry) {
    switch (entry.Type()) {
        case QUILM_TYPE_DISK: {
            const auto disk = Retrieve<QuilmDiskEntryInfo>(cluster, entry);
            // Ignore cache disks, because they don't add capacity. Their disk group is added together with its first
            // capacity disk.
            if (!disk || disk->isSsd) break;
            return ReadDisk(entry.uuid, *disk);
        }
        case QUILM_TYPE_DISK_STATUS:
            return ReadUpdate<QuilmDiskStatusInfo>(cluster, entry);
        case QUILM_TYPE_DISK_USAGE:
            return ReadUpdate<QuilmDiskUsageInfo>(cluster, entry);
        case QUILM_TYPE_HEALTH_STATUS: {
            const auto health = Retrieve<QuilmDiskHealthInfo>(cluster, entry);
            // Null means that the entry couldn't be read, and the cached health stays. An entry
            // that isn't marked as healthy is different: it is read successfully, with isHealthy
            // == false, and does change the cache.
            if (!health) break;
            return [health, uuid = entry.uuid](Cache& cache) {
                // A group is stored under the uuid of its cache disk. So the health of a cache
                // disk applies to the whole group, and the health of a capacity disk to that disk
                // alone.
                if (cache.disks.HasGroup(uuid)) {
                    cache.disks.UpdateGroupHealth(uuid, health->isHealthy);
                } else if (cache.disks.FindDisk(uuid) != nullptr) {
                    cache.disks.UpdateDisk(uuid, *health);
                } else {
                    return false;
                }
                return true;
            };
        }
        default:
            break;
    }
    return [](Cache&) { return false; };
}

HostCapacityTracker::Change HostCapacityTracker::ReadDisk(const PEXAUUID& uuid, const QuilmDiskEntryInfo& disk) {
    // All queries are made here, so that applying the change needs only the captured copies.
    // Without a health entry the disk counts as unhealthy, and without a status or usage entry
    // those values are zero.
    const DiskCapacityCacheEntry added(disk, Query<QuilmDiskHealthInfo>(uuid), Query<QuilmDiskStatusInfo>(uuid),
                                       Query<QuilmDiskUsageInfo>(uuid));
    const bool isGroupHealthy = Query<QuilmDiskHealthInfo>(disk.ssdUuid).isHealthy;
    const bool isClusterEncrypted = PexaIsEncryptedCluster(&disk.ssdUuid);
    return [=](Cache& cache) {
        // For a known disk, only the information of the DISK entry is replaced. Status, usage and
        // health arrive through their own events, so `added` isn't used.
        if (cache.disks.FindDisk(uuid) != nullptr) {
            cache.disks.UpdateDisk(uuid, disk);
            return true;
        }
        // The group must exist before AddDisk(). It keeps the encryption state seen now, which
        // CheckClusterEncryption() compares later.
        if (!cache.disks.HasGroup(disk.ssdUuid)) cache.disks.AddGroup(disk.ssdUuid, isClusterEncrypted, isGroupHealthy);
        cache.disks.AddDisk(uuid, added);
        return true;
    };
}

HostCapacityTracker::Change HostCapacityTracker::RemoveDiskEntry(const QUILMEntryHeader& entry) {
    return [this, isDisk = entry.Type() == QUILM_TYPE_DISK, uuid = entry.uuid](Cache& cache) {
        // Only the deletion of a DISK entry matters. If a status, usage or health entry is
        // deleted, the last values stay in the cache.
        if (!isDisk) return false;
        if (cache.disks.FindDisk(uuid) != nullptr) {
            cache.disks.RemoveDisk(uuid);
        } else if (cache.disks.HasGroup(uuid)) {
            cache.disks.RemoveGroup(uuid);
        } else {
            _logger->Log(Welmo::LEVEL_ERROR, "delete uuid: %1 not in cache", FormatUuidLogArg(&uuid));
            return false;
        }
        return true;
    };
}

void HostCapacityTracker::StartStatistics() {
    _statisticsTimer.Request([self = Ref<HostCapacityTracker>(this)] {
        // The next run is requested before the work starts, so the time for logging and checking
        // isn't added to the 300 s.
        self->StartStatistics();
        self->PrintCapacityStats();
        self->CheckClusterEncryption();
    });
}

void HostCapacityTracker::CheckClusterEncryption() {
    const auto groups = _cache.Read([](const Cache& cache) { return cache.disks.ListClusterEncryption(); });
    // Each pair holds a group's uuid and the encryption state stored with it. One mismatch is
    // enough, such as stored false and now true, because the full read covers all groups.
    const auto hasChanged = [](const auto& group) { return PexaIsEncryptedCluster(&group.first) != group.second; };
    if (std::ranges::any_of(groups, hasChanged)) RestoreCapacityCache();
}

void HostCapacityTracker::PrintCapacityStats() {
    const auto [disks, groups] = _cache.Read(
        [](const Cache& cache) { return std::pair(cache.disks.GetDiskCount(), cache.disks.GetGroupCount()); });
    char counts[512];
    // With numbers of at most 20 digits, the text has 241 characters and fits into `counts`;
    // snprintf() would cut off a longer one.
    std::snprintf(counts, sizeof counts,
                  "\nEoverflowCount: %-20u\n"
                  "\nPublishHostCapacity: %-20u\n"
                  "\nDiskEntryCount: %-20u DiskGroupEntryCount: %-20u\n"
                  "\nDiskCacheCount: %-20lu DiskGroupCacheCount: %-20lu\n",
                  _overflowCount.load(), GetPublishCount(), LiveCount<DiskCapacityCacheEntry>::Get(),
                  LiveCount<DiskGroupCapacityCacheEntry>::Get(), disks, groups);
    _logger->Log(Welmo::LEVEL_INFO, "%1", _statistics.Print() + counts);
}

}  // namespace PexaCapacity
