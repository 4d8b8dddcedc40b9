#include "platform/kernel_control/resync_statistics.h"

#include <algorithm>

#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using SimulatedHost::DiskResyncStats;
using SimulatedHost::World;

void PexaUtil::SetResyncEtaDiskStats(const std::string& disk, uint64_t timestamp, uint64_t writeRate,
                                     uint64_t weightedWriteRate, uint64_t activeBytes, uint64_t activeObjects,
                                     uint64_t activeSeconds, uint64_t pendingBytes, uint64_t pendingObjects) {
    EnterGate("PexaUtil.SetResyncEtaDiskStats", disk);
    World::Get().Apply([&](SimulatedHost::Host& state) {
        std::vector<DiskResyncStats>& disks = state.resyncStats.disks;
        std::erase_if(disks, [&](const DiskResyncStats& known) { return known.disk == disk; });
        disks.push_back({disk, timestamp, writeRate, weightedWriteRate, activeBytes, activeObjects, activeSeconds,
                         pendingBytes, pendingObjects});
    });
}

void PexaUtil::SetResyncEtaClusterStats(uint64_t timestamp, uint64_t queuedBytes, uint64_t queuedObjects) {
    EnterGate("PexaUtil.SetResyncEtaClusterStats");
    World::Get().Apply([&](SimulatedHost::Host& state) {
        state.resyncStats.statsTimestamp = timestamp;
        state.resyncStats.queuedBytesToSync = queuedBytes;
        state.resyncStats.queuedObject = queuedObjects;
    });
}

uint64_t PexaUtil::GetDiskWeightedAvgResyncWritePerSec(const std::string& disk) {
    EnterGate("PexaUtil.GetDiskWeightedAvgResyncWritePerSec", disk);
    const World::Snapshot state = World::Get().Read();
    const std::vector<DiskResyncStats>& disks = state->resyncStats.disks;
    const auto found = std::ranges::find(disks, disk, &DiskResyncStats::disk);
    return found != disks.end() ? found->weightedAvgRecWriteBytesPerSec : 0;
}

}  // namespace KelmCtl::Pexa
