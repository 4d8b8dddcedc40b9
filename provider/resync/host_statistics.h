// What this host's disks have to synchronise, and how fast they do.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"

namespace PexaResync {

/// Times are seconds since 1970.
struct DiskResyncStats {
    uint64_t statsTimestamp = 0;
    uint64_t avgRecWriteBytesPerSec = 0;
    uint64_t weightedAvgRecWriteBytesPerSec = 0;  // for the caller
    uint64_t activeBytesToSync = 0;
    uint64_t activeObjects = 0;
    uint64_t activeETA = 0;
    uint64_t pendingBytesToSync = 0;  // what is suspended
    uint64_t pendingObject = 0;
};

struct HostResyncStats {
    uint64_t statsTimestamp = 0;
    uint64_t queuedBytesToSync = 0;  // in the whole cluster
    uint64_t queuedObject = 0;
    std::map<std::string, DiskResyncStats> disks;  // of this host that stand alone, by uuid
};

/// Fails when the objects, or what is queued, can't be read. A disk whose rate can't be read has rate 0.
KELM_ReturnStatus QueryHostSyncingObjects(HostResyncStats& stats);

}  // namespace PexaResync
