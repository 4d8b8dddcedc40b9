/*
 * Turns entries of the cluster directory into the small Info structures that the capacity trackers
 * work with. Both entry points fetch a full entry, one by uuid and one by header, and pass it to
 * Decode(), which unpacks the payload and lets Info::Extract() copy the fields. Info::kType and
 * Info::Record choose the entry type and the record layout at compile time. A missing entry comes
 * back as KELM_NOT_FOUND without a log message, while other failures cause a warning whose text
 * depends on Info.
 */
#include "provider/capacity/entry_readers.h"

#include "platform/directory/decommission_phase.h"
#include "platform/directory/quilm.h"
#include "provider/directory/entries.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace PexaCapacity {

namespace {

/// The log messages for entries that can't be read. %1 is the entry's uuid, %2 is the status, and %3 is the entry's
/// type.
struct Warnings {
    const char* query;
    const char* retrieve;
    const char* unmarshal;
};
// The general texts name the entry's type through %3. The specializations below spell it out and
// don't use %3, though Warn() passes it all the same.
template <class Info>
constexpr Warnings kWarnings = {"Error querying %3 for %1: %2", "Error retrieving full %3 for %1: %2",
                                "Error unmarshalling %3 for %1: %2"};
template <>
constexpr Warnings kWarnings<QuilmDiskHealthInfo> = {"Failed to query health entry for disk %1: %2",
                                                     "Failed to retrieve full health entry for disk %1: %2",
                                                     "Failed to unmarshall health entry for disk %1: %2"};
template <>
constexpr Warnings kWarnings<QuilmHostCapacityInfo> = {"Failed to query host capacity entry for host %1: %2",
                                                       "Failed to query host capacity entry for host %1: %2",
                                                       "Failed to unmarshall host capacity entry for host %1: %2"};
template <>
constexpr Warnings kWarnings<QuilmHostCapacitySingleTierInfo> = {
    "Failed to query host capacity entry for host %1: %2", "Failed to query host capacity entry for host %1: %2",
    "Failed to unmarshall host capacity single tier entry for host %1: %2"};

// `text` is a pointer to a member, so the caller picks the step that failed, and kWarnings<Info>
// picks the wording. The order of the arguments fixes what %1, %2 and %3 mean in all texts.
template <class Info>
void Warn(const char* Warnings::* text, const PEXAUUID& uuid, KELM_ReturnStatus status) {
    MainLog().Log(Welmo::LEVEL_WARNING, kWarnings<Info>.*text, FormatUuidLogArg(&uuid), KelmStatusToString(status),
                  QuilmEntryTypeToString(Info::kType));
}

template <class Info>
KELM_ReturnStatus Decode(const QUILMEntryHeader& entry, Info& info) {
    // An Info structure opts in by declaring kNeedsHealthyEntry; the value isn't looked at. For an
    // entry that isn't marked as healthy, the result is KELM_OK with `info` untouched, so a new
    // QuilmDiskHealthInfo stays at isHealthy == false, and no retry follows.
    if constexpr (requires { Info::kNeedsHealthyEntry; }) {
        if (!entry.IsHealthy()) return KELM_OK;
    }
    QuilmPayload<typename Info::Record> payload;
    const KELM_ReturnStatus status = payload.Read(entry);
    // Extract() runs only after the payload was read successfully, so a damaged entry never leaves
    // `info` half filled.
    if (status == KELM_OK) {
        info.Extract(*payload);
    } else {
        Warn<Info>(&Warnings::unmarshal, entry.uuid, status);
    }
    return status;
}

}  // namespace

template <class Info>
KELM_ReturnStatus QueryQuilmEntry(const PEXAUUID& uuid, Info& info) {
    QuilmQuery query = OwnEntry(Info::kType, uuid);
    if (Info::kType == QUILM_TYPE_HEALTH_STATUS) query = WithFlags(query, 0x04);
    QuilmFullEntry entry;
    const KELM_ReturnStatus status =
        QUILM_FindFullEntryByQueryForCluster(&query, 0, &exprDefaultAlloc, entry.Out(), nullptr);
    if (status == KELM_OK) return Decode(*entry, info);
    // A missing entry is normal here: HostTracker::Query() then goes on with the default values.
    if (status != KELM_NOT_FOUND) Warn<Info>(&Warnings::query, uuid, status);
    return status;
}

template <class Info>
KELM_ReturnStatus RetrieveFullQuilmEntry(const QUILMEntryHeader& header, const PEXAUUID& cluster, Info& info) {
    QuilmFullEntry entry;
    const KELM_ReturnStatus status =
        QUILM_FindFullEntryByHeaderForCluster(&header, 0, &exprDefaultAlloc, 1, entry.Out(), &cluster);
    if (status == KELM_OK) return Decode(*entry, info);
    if (status != KELM_NOT_FOUND) Warn<Info>(&Warnings::retrieve, header.uuid, status);
    return status;
}

// The two templates are defined in this file, not in the header, so they must be instantiated here
// for each Info structure. Callers that use a structure without a READER line compile, but fail to
// link.
#define READER(Info)                                                    \
    template KELM_ReturnStatus QueryQuilmEntry(const PEXAUUID&, Info&); \
    template KELM_ReturnStatus RetrieveFullQuilmEntry(const QUILMEntryHeader&, const PEXAUUID&, Info&);
READER(QuilmDiskEntryInfo)
READER(QuilmDiskStatusInfo)
READER(QuilmDiskUsageInfo)
READER(QuilmDiskHealthInfo)
READER(QuilmNodeTypeInfo)
READER(QuilmNodeDecommissionInfo)
READER(QuilmDiskCapacityTierInfo)
READER(QuilmDiskCapacityTierStatusInfo)
READER(QuilmDiskPerfTierInfo)
READER(QuilmDiskPerfTierStatusInfo)
READER(QuilmHostCapacityInfo)
READER(QuilmHostCapacitySingleTierInfo)
#undef READER

void QuilmDiskEntryInfo::Extract(const Record& record) {
    constexpr uint32_t kDiskScope = 1;
    constexpr uint32_t kGroupScope = 2;
    isSsd = record.isSsd;
    isEncrypted = record.isEncrypted;
    // The two scopes exclude each other, and a dedupScope other than 1 or 2 leaves both flags
    // false.
    isDiskGroupDedup = record.dedupScope == kGroupScope;
    isDiskDedup = record.dedupScope == kDiskScope;
    ssdUuid = record.ssdUuid;
    capacity = record.capacity;
    logicalCapacity = record.logicalCapacity;
    dedupMetadata = record.dedupMetadata;
}

void QuilmDiskStatusInfo::Extract(const Record& record) {
    capacityUsed = record.capacityUsed;
    logicalCapacityUsed = record.logicalCapacityUsed;
    dgLogicalCapacityUsed = record.dgLogicalCapacityUsed;
    physDiskCapacityUsed = record.physDiskCapacityUsed;
    dgPendingDelete = record.dgPendingDelete;
    dgPendingWrite = record.dgPendingWrite;
    pendingDelete = record.pendingDelete;
    pendingWrite = record.pendingWrite;
}

void QuilmDiskUsageInfo::Extract(const Record& record) {
    diskLogicalFSOverhead = record.diskLogicalFSOverhead;
    diskBlkAttrOverhead = record.diskBlkAttrOverhead;
    physDiskCapacityReserved = record.physDiskCapacityReserved;
    dgTransientCapacityUsed = record.dgTransientCapacityUsed;
    diskTransientCapacityUsed = record.diskTransientCapacityUsed;
}

void QuilmDiskHealthInfo::Extract(const Record& record) {
    // The mask covers bits 4 to 6. For example, healthFlags 0x20 gives 0x20 & 0x70 = 0x20, so the
    // disk is unhealthy, while 0x8F gives 0 and counts as healthy.
    constexpr uint32_t kUnhealthy = 0x70;
    isHealthy = (record.healthFlags & kUnhealthy) == 0;
}

// Only bit 1 counts: flags 3 sets nodeTypeFlag, flags 5 doesn't.
void QuilmNodeTypeInfo::Extract(const Record& record) { nodeTypeFlag = (record.flags & 2) != 0; }
void QuilmNodeDecommissionInfo::Extract(const Record& record) { isDecomStateSet = !IsInService(record.decomState); }
void QuilmDiskCapacityTierInfo::Extract(const Record& record) { capacity = record.capacity; }
void QuilmDiskPerfTierInfo::Extract(const Record& record) { capacity = record.capacity; }
void QuilmDiskPerfTierStatusInfo::Extract(const Record& record) { transientCapacity = record.transientCapacity; }

void QuilmDiskCapacityTierStatusInfo::Extract(const Record& record) {
    capacityUsed = record.capacityUsed;
    logicalDataCapacityUsed = record.logicalDataCapacityUsed;
    transientCapacity = record.transientCapacity;
}

}  // namespace PexaCapacity
