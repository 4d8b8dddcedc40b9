#include "provider/resync/host_statistics.h"

#include "platform/directory/quilm.h"
#include "platform/runtime/clock.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/resync/summary.h"
#include "provider/resync/syncing_objects.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace PexaResync {

namespace {

/// Adds all disks that this host has published with this entry type to `types`, even those without any data to
/// resynchronize.
void PrepareLocalDiskResults(uint8_t entryType, std::map<std::string, uint8_t>& types) {
    QuilmQuery query = OwnEntries(entryType);
    QUILMEntryHeader header;
    KELM_ReturnStatus status = KELM_OK;
    for (int next = 0; (status = QUILM_FindEntry(&query, next, &header, sizeof header)) == KELM_OK; next = 1) {
        types[PexaUuidToText(header.uuid)] = entryType;
    }
    if (status == KELM_NOT_FOUND) return;
    MainLog().Log(Welmo::LEVEL_ERROR, "resyncMonitor: error with query for disk: %1", KelmStatusToString(status));
}

/// Adds the object's resynchronizing components to the statistics of their disks. For each status (active or
/// suspended), the object itself is counted only once, on the disk of the first such component.
void AddComponents(const PexaDobmNode& root, std::map<std::string, DiskResyncStats>& disks) {
    bool hasActive = false;
    bool hasSuspended = false;
    for (const PexaDobmNode* node : ListSyncingComponents(root)) {
        const auto disk = disks.find(PexaUuidToText(node->diskUuid));
        if (disk == disks.end()) continue;  // the disk belongs to another host
        DiskResyncStats& stats = disk->second;
        if (std::string_view("active") == GetComponentSyncStatus(*node)) {
            stats.activeBytesToSync += GetBytesToSync(*node);
            if (!std::exchange(hasActive, true)) ++stats.activeObjects;
        } else {
            stats.pendingBytesToSync += GetBytesToSync(*node);
            if (!std::exchange(hasSuspended, true)) ++stats.pendingObject;
        }
    }
}

}  // namespace

KELM_ReturnStatus QueryHostSyncingObjects(HostResyncStats& stats) {
    constexpr int64_t kSecond = 1'000'000;
    const PexaQuilmUtil::QuilmUtil directory;
    std::map<std::string, uint8_t> types;
    PrepareLocalDiskResults(QUILM_TYPE_DISK_PERF_TIER, types);
    PrepareLocalDiskResults(QUILM_TYPE_DISK_CAPACITY_TIER, types);
    for (const auto& [disk, type] : types) stats.disks[disk] = {};
    const KELM_ReturnStatus status =
        VisitQuilmObjects(false, [&](const QUILMEntryHeader& entry, const PexaDobmNode& root) {
            if (!ListSyncingComponents(root).empty() && MayBeReached(entry.uuid)) {
                AddComponents(root, stats.disks);
            }
            return true;
        });
    if (status != KELM_OK) {
        MainLog().Log(Welmo::LEVEL_ERROR, "Error with walking the DOBM_OBJECT structure");
        return status;
    }
    const QueuedWork queued = ReadQueuedWork("");
    if (queued.status != KELM_OK) {
        MainLog().Log(Welmo::LEVEL_ERROR, "Error with getting queued resync stats");
        return queued.status;
    }
    stats.queuedBytesToSync = queued.bytes;
    stats.queuedObject = queued.objects;
    stats.statsTimestamp = static_cast<uint64_t>(Welmo::Clock::UtcMicros() / kSecond);
    for (auto& [uuid, disk] : stats.disks) {
        disk.statsTimestamp = stats.statsTimestamp;
        if (disk.activeBytesToSync + disk.pendingBytesToSync == 0) continue;
        WriteRates rates;
        if (ReadWriteRates(types[uuid], uuid, rates) != KELM_OK) {
            MainLog().Log(Welmo::LEVEL_WARNING, "resyncMonitor: Error with getting resync bandwidth for disk: %1",
                          uuid);
            continue;
        }
        disk.avgRecWriteBytesPerSec = rates.resync;
        if (rates.resync != 0) disk.activeETA = disk.activeBytesToSync / rates.resync;
    }
    return KELM_OK;
}

}  // namespace PexaResync
