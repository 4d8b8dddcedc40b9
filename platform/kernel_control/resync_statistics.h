// What the kernel shows of synchronisation on this host, as the management daemon works it out. Kept as it was told.
#pragma once

#include <cstdint>
#include <string>

// All throw PexaCtlException.
namespace KelmCtl::Pexa::PexaUtil {

/// Of a disk, by storage uuid. Times are seconds, rates bytes a second.
void SetResyncEtaDiskStats(const std::string& disk, uint64_t timestamp, uint64_t writeRate, uint64_t weightedWriteRate,
                           uint64_t activeBytes, uint64_t activeObjects, uint64_t activeSeconds, uint64_t pendingBytes,
                           uint64_t pendingObjects);
/// What is queued in the whole cluster.
void SetResyncEtaClusterStats(uint64_t timestamp, uint64_t queuedBytes, uint64_t queuedObjects);
/// The disk's last weighted rate; 0 before the first.
uint64_t GetDiskWeightedAvgResyncWritePerSec(const std::string& disk);

}  // namespace KelmCtl::Pexa::PexaUtil
