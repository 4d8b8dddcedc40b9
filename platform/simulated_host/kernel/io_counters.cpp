/*
 * Lists the objects this node owns and reads the I/O counters of an object or of the client role.
 * The host keeps counters in a map by name, and Fill copies them into the fields of
 * PexaIoCounters.
 */
#include "platform/kernel_control/io_counters.h"

#include "platform/kernel_control/pexa_info.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/objects.h"

namespace KelmCtl::Pexa {

using HostCtl::Pexa::PexaIoCounters;
using SimulatedHost::World;

namespace {

void Fill(const std::map<std::string, uint64_t>& counted, PexaIoCounters& counters) {
    // Resets the fields first, so that a counter missing from the map doesn't keep its previous
    // value.
    counters = {};
// The field's name is also its key in the map, so the two must be spelled alike.
#define COUNTER(name) \
    if (const auto found = counted.find(#name); found != counted.end()) counters.name = found->second;
#define UNNAMED(count)
#include "platform/kernel_control/io_counters.def"
#undef UNNAMED
#undef COUNTER
}

}  // namespace

void PexaInfo::GetObjectUuids(std::vector<std::string>& uuids) const {
    EnterGate("PexaInfo.GetObjectUuids");
    const World::Snapshot state = World::Get().Read();
    uuids.clear();
    // Outside a cluster the list is empty, since it was cleared above.
    if (SimulatedHost::GetOwnCluster(*state) == nullptr) return;
    for (const SimulatedHost::Object& object : state->objects) {
        if (object.owner == state->nodeUuid) uuids.push_back(object.uuid);
    }
}

void PexaInfo::GetObjectStats(const std::string& uuid, PexaIoCounters& counters) const {
    EnterGate("PexaInfo.GetObjectStats", uuid);
    Fill(SimulatedHost::GetObject(*World::Get().Read(), uuid).stats, counters);
}

void PexaInfo::GetClientRoleStats(PexaIoCounters& counters) const {
    EnterGate("PexaInfo.GetClientRoleStats");
    Fill(World::Get().Read()->clientStats, counters);
}

}  // namespace KelmCtl::Pexa
