/*
 * Manages the datastore records of the simulated host and the capability values that go with them.
 * Listing methods convert the result of ListDatastores into the form their callers expect, and
 * changes go through World::Apply to the shared datastore functions. Each method enters the gate
 * before it touches the world.
 */
#include "platform/kernel_control/info_datastore.h"

#include "platform/directory/container_id.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Pexa::PexaDatastore;
using SimulatedHost::Host;
using SimulatedHost::World;

std::vector<std::string> PexaUtil::GetPexaContainerIds() {
    EnterGate("PexaUtil.GetPexaContainerIds");
    std::vector<std::string> ids;
    for (const SimulatedHost::Datastore& known : SimulatedHost::ListDatastores(*World::Get().Read())) {
        // The stored container id lacks the prefix, so it is added here for callers that need the
        // full id.
        ids.push_back(kContainerPrefix + known.containerId);
    }
    return ids;
}

std::vector<PexaDatastore> PexaInfoDatastore::GetPexaDatastores() const {
    EnterGate("PexaInfoDatastore.GetPexaDatastores");
    std::vector<PexaDatastore> datastores;
    for (const SimulatedHost::Datastore& known : SimulatedHost::ListDatastores(*World::Get().Read())) {
        datastores.emplace_back(known.uuid, known.name, known.cluster, known.isDefault, known.personality);
    }
    return datastores;
}

void PexaInfoDatastore::AddPexaDatastore(const PexaDatastore& datastore) const {
    EnterGate("PexaInfoDatastore.AddPexaDatastore", datastore.GetUuid());
    World::Get().Apply([&](Host& state) {
        // Just these four fields are taken from the caller's object. `isDefault` and `containerId`
        // are not passed on, so AddDatastore receives them with their default values.
        SimulatedHost::AddDatastore(state, {.uuid = datastore.GetUuid(),
                                            .name = datastore.GetName(),
                                            .cluster = datastore.GetClusterUuid(),
                                            .personality = datastore.GetClusterPersonality()});
    });
}

void PexaInfoDatastore::RenamePexaDatastore(const std::string& uuid, const std::string& name) const {
    EnterGate("PexaInfoDatastore.RenamePexaDatastore", uuid);
    World::Get().Apply([&](Host& state) { SimulatedHost::RenameDatastore(state, uuid, name); });
}

void PexaInfoDatastore::RemovePexaDatastore(const std::string& uuid) const {
    EnterGate("PexaInfoDatastore.RemovePexaDatastore", uuid);
    World::Get().Apply([&](Host& state) { SimulatedHost::RemoveDatastore(state, uuid); });
}

void PexaInfoDatastore::ClearDatastoreConfig(bool) const {
    EnterGate("PexaInfoDatastore.ClearDatastoreConfig");
    // ClearDatastores itself serves as the change. The flag in the signature has no effect.
    World::Get().Apply(SimulatedHost::ClearDatastores);
}

uint64_t PexaInfoDatastore::CalcLocalDatastoreCapability() const {
    EnterGate("PexaInfoDatastore.CalcLocalDatastoreCapability");
    // The local capability is the host's personality. Values stored by
    // SetDatastoreCapabilityForCluster are not consulted.
    return World::Get().Read()->personality;
}

void PexaInfoDatastore::SetDatastoreCapabilityForCluster(const std::string& clusterUuid, uint64_t capability) const {
    EnterGate("PexaInfoDatastore.SetDatastoreCapabilityForCluster", clusterUuid);
    // Kept per cluster uuid, so a later call for the same cluster overwrites the value.
    World::Get().Apply([&](Host& state) { state.capabilities[clusterUuid] = capability; });
}

void PexaInfoDatastore::RefreshLocalDatastoreCapability(bool) const {
    // Entering the gate is all that happens. There is nothing to refresh, because
    // CalcLocalDatastoreCapability reads the current personality on each call.
    EnterGate("PexaInfoDatastore.RefreshLocalDatastoreCapability");
}

}  // namespace KelmCtl::Pexa
