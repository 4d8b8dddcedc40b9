// Simulates another location that replicates snapshots of virtual machines to this host. Used by tests and by scenario
// scripts.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/snapshot_transport/transport.h"

namespace SimulatedHost {

struct MetadataFile {
    DpKeyType kind = DP_ZELT;  // DP_ZELT or DP_NVRAM
    std::string path{};
    std::string bytes{};
    uint64_t announced = 0;  // the size to report instead of the real one; 0 for the real one
};

struct ProtectedMachine {
    std::string uuid{};
    std::vector<MetadataFile> files{};
};

struct IncomingSync {
    std::string snapshot{};  // the snapshot's uuid
    std::string target{};    // the target folder; empty if the other location doesn't specify one
    std::vector<ProtectedMachine> machines{};
    DpSyncType type = DP_SYNC_DELTA;
    uint64_t maxBytesPerRead = 0;  // the maximum that a single read returns; 0 for no limit
    uint64_t surplusBytes = 0;     // added to the size that each read reports, to simulate a faulty library
};

struct FinishedSync {
    std::string snapshot;
    uint32_t status;
    std::map<std::string, std::string> result;
};

/// Starts to replicate a snapshot, and notifies all consumers that are registered with the transport.
void StartSync(const IncomingSync& sync);
/// Asks all consumers that are still processing this snapshot to cancel the replication.
void CancelSync(const std::string& snapshot, uint32_t cancelType = 0);
/// Returns the finished replications in the order in which they ended.
std::vector<FinishedSync> ListFinishedSyncs();

}  // namespace SimulatedHost
