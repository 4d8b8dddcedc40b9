/*
 * Serves the deduplication calls of the kernel control interface from the simulated host's state.
 * Calls about settings or stores pass the gate first, then read a snapshot of World or change the
 * state inside World::Apply(). Settings are read and written through GetDedup(), which ties them
 * to the host's current cluster, so those of another cluster are neither reported nor mixed into a
 * new write.
 */
#include "platform/kernel_control/data_efficiency.h"

#include <algorithm>

#include "platform/kernel_control/switches.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/dedup_stores.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::GlobalDedup;
using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

/// Returns the deduplication settings of the host's cluster. Returns the default settings if the stored ones belong to
/// another cluster.
GlobalDedup GetDedup(const Host& state) {
    const SimulatedHost::Cluster* cluster = SimulatedHost::GetOwnCluster(state);
    const std::string uuid = cluster != nullptr ? cluster->uuid : "";
    // Without a cluster, uuid is empty and matches settings that were stored without one. The
    // fallback already carries the current uuid, so a setter that stores this result binds it to
    // the current cluster.
    return state.settings.dedup.cluster == uuid ? state.settings.dedup : GlobalDedup{.cluster = uuid};
}

// State 2 keeps what was in effect before it: going from 1 to 2 leaves deduplication on, going
// from 0 to 2 leaves it off.
bool IsOn(const GlobalDedup& dedup) { return dedup.state == 1 || (dedup.state == 2 && dedup.wasOn); }

}  // namespace

uint32_t PexaInfoDataEfficiency::GetKrennGlobalDedupState(bool) const {
    EnterGate("PexaInfoDataEfficiency.GetKrennGlobalDedupState");
    return GetDedup(*World::Get().Read()).state;
}

bool PexaInfoDataEfficiency::IsDedupEnabled(bool) const {
    EnterGate("PexaInfoDataEfficiency.IsDedupEnabled");
    return IsOn(GetDedup(*World::Get().Read()));
}

std::string PexaInfoDataEfficiency::GetKrennDefaultDedupStoreUuid(bool) const {
    EnterGate("PexaInfoDataEfficiency.GetKrennDefaultDedupStoreUuid");
    return GetDedup(*World::Get().Read()).store;
}

void PexaInfoDataEfficiency::SetKrennDedupState(uint32_t newState, const std::string& storeUuid) const {
    EnterGate("PexaInfoDataEfficiency.SetKrennDedupState");
    // Checked before Apply(), so an invalid state leaves the settings untouched.
    if (newState > 2) throw PexaCtlException("Invalid deduplication state " + std::to_string(newState));
    World::Get().Apply([&](Host& state) {
        GlobalDedup dedup = GetDedup(state);
        // Must run before the new state is stored, because IsOn() looks at the old one. Setting
        // state 2 twice after state 1 keeps wasOn true.
        dedup.wasOn = IsOn(dedup);
        dedup.state = newState;
        dedup.store = storeUuid;
        state.settings.dedup = dedup;
    });
}

void PexaInfoDataEfficiency::SetKrennDedupStoreUuid(const std::string& storeUuid) const {
    EnterGate("PexaInfoDataEfficiency.SetKrennDedupStoreUuid");
    World::Get().Apply([&](Host& state) {
        // Replaces the settings as a whole first. Otherwise the new store would be combined with
        // the state of another cluster.
        state.settings.dedup = GetDedup(state);
        state.settings.dedup.store = storeUuid;
    });
}

void PexaUtilDataEfficiency::CreateDedupStore(const std::string& clusterUuid, const std::string& dedupStoreUuid) {
    EnterGate("PexaUtilDataEfficiency.CreateDedupStore");
    World::Get().Apply([&](Host& state) { SimulatedHost::AddDedupStore(state, clusterUuid, dedupStoreUuid); });
}

void PexaUtilDataEfficiency::GetDedupStoreView(const std::vector<std::string>& uuids, DedupStoreView& view) {
    EnterGate("PexaUtilDataEfficiency.GetDedupStoreView");
    const World::Snapshot state = World::Get().Read();
    const SimulatedHost::Cluster& cluster = SimulatedHost::RequireOwnCluster(*state, "");
    view = {SimulatedHost::kChunkObjects, SimulatedHost::kHashObjects, {}};
    const auto list = [&](const std::vector<std::string>& objects) {
        std::vector<DedupObject> listed;
        // The id is the object's position in the store's list, not in the result. If the second of
        // three objects no longer exists, the ids are 0 and 2.
        for (uint32_t id = 0; id < objects.size(); ++id) {
            const bool isThere =
                std::ranges::find(state->objects, objects[id], &SimulatedHost::Object::uuid) != state->objects.end();
            if (isThere) listed.push_back({id, SimulatedHost::ToUuid(objects[id])});
        }
        return listed;
    };
    for (const SimulatedHost::DedupStore& store : state->dedupStores) {
        if (store.cluster != cluster.uuid) continue;
        // An empty list of uuids selects each store of the cluster.
        if (!uuids.empty() && std::ranges::find(uuids, store.uuid) == uuids.end()) continue;
        view.stores.push_back({SimulatedHost::ToUuid(store.uuid), list(store.chunkObjects), list(store.hashObjects)});
    }
}

std::string PexaUtilDataEfficiency::GetDefaultDedupStoreUuid() {
    EnterGate("PexaUtilDataEfficiency.GetDefaultDedupStoreUuid");
    return GetDedup(*World::Get().Read()).store;
}

bool PexaUtilDataEfficiency::IsPexa2GlobalDedupFssEnabled() { return PexaUtil::IsPexa2GlobalDedupFssEnabled(); }
bool PexaUtilDataEfficiency::IsPexa2GlobalDedupVornelEnabled() { return PexaUtil::IsPexa2GlobalDedupVornelEnabled(); }

}  // namespace KelmCtl::Pexa
