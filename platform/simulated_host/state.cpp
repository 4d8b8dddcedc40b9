/*
 * Builds the simulated host's initial state, validates a state by throwing at the first problem
 * found, and applies a reboot in place.
 */
#include "platform/simulated_host/state.h"

#include "platform/directory/pexa_uuid.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/objects.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

Host MakeDefaultHost() {
    // Decimal, so 400 of these are 400,000,000,000 bytes; the 64-bit type keeps that product from
    // overflowing.
    constexpr uint64_t kGigabyte = 1'000'000'000;
    Host state;
    state.nodeUuid = "0a000000-0000-0000-0000-000000000001";
    for (const char* name : {"naa.ssd0", "naa.ssd1"}) {
        state.disks.push_back({.name = name, .size = 400 * kGigabyte, .ssd = true});
    }
    for (const char* name : {"naa.cap0", "naa.cap1", "naa.cap2", "naa.cap3"}) {
        state.disks.push_back({.name = name, .size = 1000 * kGigabyte});
    }
    return state;
}

void CheckState(const Host& state) {
    PEXAUUID node;
    if (!PexaUuidFromText(state.nodeUuid, node)) {
        throw PexaCtlException("The node uuid \"" + state.nodeUuid + "\" is malformed");
    }
    for (const int64_t seconds : {state.evacuationSeconds, state.cleanupSeconds, state.convertSeconds,
                                  state.formatSeconds, state.moveSeconds}) {
        // Zero passes, as it must: `evacuationSeconds` and `formatSeconds` are 0 by default.
        if (seconds < 0) throw PexaCtlException("A duration is negative");
    }
    CheckDisks(state);
    CheckClusters(state);
    CheckObjects(state);
}

void Reboot(Host& state) {
    // Without this reset, the next process that owns the state would simulate another reboot.
    state.rebooting = false;
    state.cached = {};
    // This unmounts the disk groups too, because a group's state is that of its cache disk.
    // `heldUnmounted` keeps its value.
    for (Disk& disk : state.disks) disk.mounted = false;
    std::erase_if(state.entries, [](const WrittenEntry& entry) { return entry.byThisHost; });
}

}  // namespace SimulatedHost
