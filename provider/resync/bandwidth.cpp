/*
 * Reads disks' write rates from their status entries in the directory, and estimates the resync
 * bandwidth of a cluster from the write rates of its disk groups. ClusterBandwidth keeps one peak
 * value for each disk group, and Smooth() condenses these into an average and a moving estimate.
 * Both of its methods hold _lock while they use this state.
 */
#include "provider/resync/bandwidth.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/runtime/log.h"
#include "provider/directory/entries.h"
#include "provider/util/kernel_status.h"

namespace PexaResync {

using Welmo::System::ScopedLock;

namespace {

template <class Record>
KELM_ReturnStatus ReadStatus(uint8_t entryType, const std::string& uuid, QuilmPayload<Record>& record) {
    PEXAUUID disk{};
    PexaUuidFromText(uuid, disk);
    const KELM_ReturnStatus status = ReadEntry(EntryOf(entryType, disk), record);
    if (status != KELM_OK) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "resynceta: Failed to query %1 entry %2",
                                                    QuilmEntryTypeToString(entryType), KelmStatusToString(status));
    }
    return status;
}

// Leaves `rates` unchanged on failure, which ReadStatus() has already logged. The resync rate
// comes first in WriteRates, then the total.
template <class Record>
KELM_ReturnStatus ReadTierRates(uint8_t entryType, const std::string& disk, WriteRates& rates) {
    QuilmPayload<Record> record;
    const KELM_ReturnStatus status = ReadStatus(entryType, disk, record);
    if (status == KELM_OK) rates = {record->avgRecWriteBytesPerSec, record->avgTotalWriteBytesPerSec};
    return status;
}

}  // namespace

// The two tier types have status entries of their own. Any other type is read as
// QUILM_TYPE_DISK_STATUS, whose dg fields supply the rates.
KELM_ReturnStatus ReadWriteRates(uint8_t diskType, const std::string& uuid, WriteRates& rates) {
    if (diskType == QUILM_TYPE_DISK_CAPACITY_TIER) {
        return ReadTierRates<QuilmDiskCapacityTierStatus>(QUILM_TYPE_DISK_CAPACITY_TIER_STATUS, uuid, rates);
    }
    if (diskType == QUILM_TYPE_DISK_PERF_TIER) {
        return ReadTierRates<QuilmDiskPerfTierStatus>(QUILM_TYPE_DISK_PERF_TIER_STATUS, uuid, rates);
    }
    QuilmPayload<QuilmDiskStatus> record;
    const KELM_ReturnStatus status = ReadStatus(QUILM_TYPE_DISK_STATUS, uuid, record);
    if (status != KELM_OK) return status;
    rates = {record->dgAvgRecWriteBytesPerSec, record->dgAvgTotalWriteBytesPerSec};
    Welmo::Service::Logger::sDefaultLogger->Log(
        Welmo::LEVEL_VERBOSE,
        "resynceta: GetInfoFromDiskStatus dgUUID: %1, dgAvgRecWriteBytesPerSec: %2, dgAvgTotalWriteBytesPerSec: %3, "
        "write buffer full (writeBufferUsage): %4, dgAvgDataDestageBytesSec: %5, writeBufferCapacity: %6",
        uuid, rates.resync, rates.total, record->writeBufferUsage, record->dgAvgDataDestageBytesSec,
        record->writeBufferSize);
    return KELM_OK;
}

void ClusterBandwidth::UpdateDiskGroupResyncBandwidth(const std::string& diskGroup, uint64_t totalWriteRate) {
    constexpr double kShare = 0.2;
    // A group without writes isn't added, so it doesn't lower the average in Smooth().
    if (totalWriteRate == 0) return;
    const ScopedLock guard(_lock);
    int64_t& known = _groups[diskGroup];
    // Keeps the highest value so far: a total rate of 1,000 gives 200, and a later rate of 500
    // gives 100 and changes nothing. The cast can't overflow, because a fifth of the largest
    // uint64_t is below 2^63.
    known = std::max(known, static_cast<int64_t>(kShare * static_cast<double>(totalWriteRate)));
}

// Each call moves the estimate a step towards the average, so the result depends on how often this
// is called.
ClusterBandwidth::Bandwidths ClusterBandwidth::Smooth() {
    constexpr double kOldWeight = 0.9;
    constexpr double kNewWeight = 0.1;
    const ScopedLock guard(_lock);
    int64_t average = 0;
    for (const auto& [diskGroup, bandwidth] : _groups) average += bandwidth;
    // Without groups the average stays 0, which also avoids a division by zero.
    if (!_groups.empty()) average /= static_cast<int64_t>(_groups.size());
    // Zero means that there is no estimate yet, so the average is adopted directly. Otherwise, an
    // estimate of 1,000 and an average of 2,000 give 900 + 200 = 1,100.
    _smoothed = _smoothed == 0 ? average
                               : static_cast<int64_t>(kOldWeight * static_cast<double>(_smoothed) +
                                                      kNewWeight * static_cast<double>(average));
    return {.average = average, .estimate = _smoothed};
}

}  // namespace PexaResync
