// What arrives from the other place, for tests and scenarios.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/snapshot_transport/transport.h"

namespace SimulatedHost {

struct MetadataFile {
    DpKeyType kind = DP_ZELT;  // or DP_NVRAM
    std::string path{};
    std::string bytes{};
    uint64_t announced = 0;  // its size, if that isn't true
};

struct ProtectedMachine {
    std::string uuid{};
    std::vector<MetadataFile> files{};
};

struct IncomingSync {
    std::string snapshot{};  // uuid
    std::string target{};    // a folder; none: the other place names none
    std::vector<ProtectedMachine> machines{};
    DpSyncType type = DP_SYNC_DELTA;
    uint64_t mostBytes = 0;     // that a read brings; 0: as many as it asks for
    uint64_t surplusBytes = 0;  // that a read claims to have brought beyond that
};

struct FinishedSync {
    std::string snapshot;
    uint32_t status;
    std::map<std::string, std::string> result;
};

/// Begins it with each consumer.
void StartSync(const IncomingSync& sync);
/// For whoever still works on it.
void CancelSync(const std::string& snapshot, uint32_t cancelType = 0);
/// In the order of their ends.
std::vector<FinishedSync> ListFinishedSyncs();

}  // namespace SimulatedHost
