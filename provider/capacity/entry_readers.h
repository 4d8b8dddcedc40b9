// Reads the directory entries from which capacities are calculated.
#pragma once

#include <optional>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

namespace PexaCapacity {

// Each of the following structures contains information from one type of directory entry. Extract() copies this
// information from the entry's record. If the entry can't be read, the structure is left unchanged.

struct QuilmDiskEntryInfo {
    using Record = QuilmDiskEntry;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK;
    void Extract(const Record& record);

    bool isSsd = false;
    bool isEncrypted = false;
    bool isDiskGroupDedup = false;
    bool isDiskDedup = false;
    PEXAUUID ssdUuid{};
    uint64_t capacity = 0;
    uint64_t logicalCapacity = 0;
    uint64_t dedupMetadata = 0;
};

struct QuilmDiskStatusInfo {
    using Record = QuilmDiskStatus;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK_STATUS;
    void Extract(const Record& record);

    uint64_t capacityUsed = 0;
    uint64_t logicalCapacityUsed = 0;
    uint64_t dgLogicalCapacityUsed = 0;
    uint64_t physDiskCapacityUsed = 0;
    uint64_t dgPendingDelete = 0;
    uint64_t dgPendingWrite = 0;
    uint64_t pendingDelete = 0;
    uint64_t pendingWrite = 0;
};

struct QuilmDiskUsageInfo {
    using Record = QuilmDiskUsage;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK_USAGE;
    void Extract(const Record& record);

    uint64_t diskLogicalFSOverhead = 0;
    uint64_t diskBlkAttrOverhead = 0;
    uint64_t physDiskCapacityReserved = 0;
    uint64_t dgTransientCapacityUsed = 0;
    uint64_t diskTransientCapacityUsed = 0;
};

/// The health of a disk. `isHealthy` is false if the entry reports a problem, isn't marked as healthy, or doesn't
/// exist.
struct QuilmDiskHealthInfo {
    using Record = QuilmHealthStatusEntry;
    static constexpr QuilmEntryType kType = QUILM_TYPE_HEALTH_STATUS;
    static constexpr bool kNeedsHealthyEntry = true;
    void Extract(const Record& record);

    bool isHealthy = false;
};

struct QuilmNodeTypeInfo {
    using Record = QuilmNodeEntry;
    static constexpr QuilmEntryType kType = QUILM_TYPE_NODE;
    void Extract(const Record& record);

    bool nodeTypeFlag = false;  // the node stores no data
};

struct QuilmNodeDecommissionInfo {
    using Record = QuilmDecomStateEntry;
    static constexpr QuilmEntryType kType = QUILM_TYPE_NODE_DECOM_STATE;
    void Extract(const Record& record);

    bool isDecomStateSet = false;  // the node's decommissioning is in progress or complete
};

struct QuilmDiskCapacityTierInfo {
    using Record = QuilmDiskCapacityTier;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK_CAPACITY_TIER;
    void Extract(const Record& record);

    uint64_t capacity = 0;
};

struct QuilmDiskCapacityTierStatusInfo {
    using Record = QuilmDiskCapacityTierStatus;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK_CAPACITY_TIER_STATUS;
    void Extract(const Record& record);

    uint64_t capacityUsed = 0;
    uint64_t logicalDataCapacityUsed = 0;
    uint64_t transientCapacity = 0;
};

struct QuilmDiskPerfTierInfo {
    using Record = QuilmDiskPerfTier;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK_PERF_TIER;
    void Extract(const Record& record);

    uint64_t capacity = 0;
};

struct QuilmDiskPerfTierStatusInfo {
    using Record = QuilmDiskPerfTierStatus;
    static constexpr QuilmEntryType kType = QUILM_TYPE_DISK_PERF_TIER_STATUS;
    void Extract(const Record& record);

    uint64_t transientCapacity = 0;
};

/// The capacity that a host has published. `capacity` is null if the host's entry isn't marked as healthy.
template <class HostRecord, QuilmEntryType type>
struct QuilmPublishedCapacityInfo {
    using Record = HostRecord;
    static constexpr QuilmEntryType kType = type;
    static constexpr bool kNeedsHealthyEntry = true;
    void Extract(const Record& record) { capacity = record; }

    std::optional<HostRecord> capacity;
};
using QuilmHostCapacityInfo = QuilmPublishedCapacityInfo<QuilmHostCapacity, QUILM_TYPE_PEXA_HOST_CAPACITY>;
using QuilmHostCapacitySingleTierInfo =
    QuilmPublishedCapacityInfo<QuilmHostCapacitySingleTier, QUILM_TYPE_HOST_CAPACITY_SINGLE_TIER>;

/// Reads the entry with this uuid that this host wrote, and stores its information in `info`. Returns KELM_NOT_FOUND if
/// there is no such entry. Logs all other failures, and returns their status.
template <class Info>
KELM_ReturnStatus QueryQuilmEntry(const PEXAUUID& uuid, Info& info);

/// Reads the entry that belongs to `header`, and stores its information in `info`. Returns KELM_NOT_FOUND if the entry
/// was deleted. Logs all other failures, and returns their status.
template <class Info>
KELM_ReturnStatus RetrieveFullQuilmEntry(const QUILMEntryHeader& header, const PEXAUUID& cluster, Info& info);

/// Returns true if an entry could not be read, but another attempt may succeed. If the entry doesn't exist or is
/// damaged, another attempt is useless, because an event reports when the entry changes.
inline bool IsWorthRetrying(KELM_ReturnStatus status) {
    return status != KELM_OK && status != KELM_NOT_FOUND && status != KELM_BAD_PARAM;
}

}  // namespace PexaCapacity
