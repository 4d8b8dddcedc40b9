// Statistics about resynchronization on this host. The management daemon calculates them, and the kernel shows them to
// other programs.
#pragma once

#include <cstdint>
#include <string>

// All functions in this namespace throw PexaCtlException on failure.
namespace KelmCtl::Pexa::PexaUtil {

/// Sets the statistics of the disk with this storage uuid. Times are in seconds, and rates in bytes per second.
void SetResyncEtaDiskStats(const std::string& disk, uint64_t timestamp, uint64_t writeRate, uint64_t weightedWriteRate,
                           uint64_t activeBytes, uint64_t activeObjects, uint64_t activeSeconds, uint64_t pendingBytes,
                           uint64_t pendingObjects);
/// Stores how many bytes and objects are queued for resynchronization in the whole cluster.
void SetResyncEtaClusterStats(uint64_t timestamp, uint64_t queuedBytes, uint64_t queuedObjects);
/// Returns the disk's last `weightedWriteRate`, or 0 if none was set.
uint64_t GetDiskWeightedAvgResyncWritePerSec(const std::string& disk);

}  // namespace KelmCtl::Pexa::PexaUtil
