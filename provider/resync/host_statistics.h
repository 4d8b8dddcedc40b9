// Collects how much data this host's disks still have to resynchronize, and how fast they do it.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"

namespace PexaResync {

/// The resynchronization of one disk. `statsTimestamp` is in seconds since 1970, and `activeETA` is the number of
/// seconds until the active components will be synchronized.
struct DiskResyncStats {
    uint64_t statsTimestamp = 0;
    uint64_t avgRecWriteBytesPerSec = 0;
    uint64_t weightedAvgRecWriteBytesPerSec = 0;  // calculated by the caller
    uint64_t activeBytesToSync = 0;
    uint64_t activeObjects = 0;
    uint64_t activeETA = 0;
    uint64_t pendingBytesToSync = 0;  // of suspended components
    uint64_t pendingObject = 0;
};

struct HostResyncStats {
    uint64_t statsTimestamp = 0;
    uint64_t queuedBytesToSync = 0;  // queued by all hosts of the cluster
    uint64_t queuedObject = 0;
    std::map<std::string, DiskResyncStats> disks;  // this host's disks in the storage pool, by uuid
};

/// Collects the statistics of this host. Fails if the objects or the queued work can't be read. If a disk's write rate
/// can't be read, it is 0 in the result.
KELM_ReturnStatus QueryHostSyncingObjects(HostResyncStats& stats);

}  // namespace PexaResync
