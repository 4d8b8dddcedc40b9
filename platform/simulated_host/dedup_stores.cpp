/*
 * Adds a deduplication store to the state: it checks the cluster and the uuid, creates the chunk
 * and hash objects, and then records the store with the uuids of these objects.
 */
#include "platform/simulated_host/dedup_stores.h"

#include <algorithm>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/objects.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

namespace {

constexpr int32_t kDedupObject = 11;

std::vector<std::string> AddObjects(Host& state, const std::string& store, const std::string& kind, uint32_t count) {
    std::vector<std::string> uuids;
    const std::string name = store + kind;
    for (uint32_t id = 0; id < count; ++id) {
        // The names are the store's uuid followed by chunk0, chunk1 or hash0, so they differ
        // within a store and between stores.
        uuids.push_back(MakeUuid(name + std::to_string(id)));
        AddObject(state, {.uuid = uuids.back(), .objectClass = kDedupObject}, "");
    }
    return uuids;
}

}  // namespace

void AddDedupStore(Host& state, const std::string& cluster, const std::string& uuid) {
    // Converting the uuid to binary and back gives it a uniform spelling, which the search for
    // duplicates below needs.
    DedupStore store{.cluster = RequireOwnCluster(state, cluster).uuid, .uuid = PexaUuidToText(ToUuid(uuid))};
    if (ToUuid(uuid) == PEXAUUID{}) throw PexaCtlException("Invalid uuid of a deduplication store: " + uuid);
    if (std::ranges::find(state.dedupStores, store.uuid, &DedupStore::uuid) != state.dedupStores.end()) {
        throw PexaCtlException("There is already a deduplication store with the uuid " + uuid);
    }
    // All checks of the arguments come before this line, so a rejected store leaves no objects
    // behind.
    store.chunkObjects = AddObjects(state, store.uuid, "chunk", kChunkObjects);
    store.hashObjects = AddObjects(state, store.uuid, "hash", kHashObjects);
    state.dedupStores.push_back(std::move(store));
}

}  // namespace SimulatedHost
