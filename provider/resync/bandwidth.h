// Reads how fast data is being resynchronized, and estimates how fast waiting work will be done.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "platform/runtime/locks.h"

namespace PexaResync {

/// The average write rates of a disk group, or of a disk in the storage pool, in bytes per second.
struct WriteRates {
    uint64_t resync = 0;
    uint64_t total = 0;
};

/// Reads the write rates from the cluster's directory. `diskType` is the type of the disk's directory entry. With
/// QUILM_TYPE_DISK, `uuid` is the cache disk of a disk group. With the other types, it is a disk in the storage pool.
/// Errors are logged.
KELM_ReturnStatus ReadWriteRates(uint8_t diskType, const std::string& uuid, WriteRates& rates);

/// Estimates the bandwidth that the cluster has for resynchronization. Each query improves the estimate.
class ClusterBandwidth {
public:
    /// Bandwidths in bytes per second. They are 0 if no disk group has a known bandwidth.
    struct Bandwidths {
        int64_t average;   // the current average of all disk groups
        int64_t estimate;  // the smoothed average
    };

    /// Updates the bandwidth of a disk group, which is one fifth of the highest total write rate that this function has
    /// received for the group.
    void UpdateDiskGroupResyncBandwidth(const std::string& diskGroup, uint64_t totalWriteRate);
    /// Moves the estimate by one tenth toward the current average of all disk groups, and returns both. If the estimate
    /// is still 0, sets it to the average itself.
    Bandwidths Smooth();

private:
    Welmo::System::MutexValue _lock;
    std::map<std::string, int64_t> _groups GUARDED_BY(_lock);
    int64_t _smoothed GUARDED_BY(_lock) = 0;
};

}  // namespace PexaResync
