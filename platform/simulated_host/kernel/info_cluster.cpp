/*
 * Answers questions about the host's clusters, fault domains and decommissioning from the
 * simulated world, and stores changes to them. Each method enters the gate first. Getters then
 * read from a snapshot, and setters change the host inside World::Apply, so a later getter sees
 * the new value. Some values belong to the host itself, such as its own fault domain, while
 * others, such as the preferred fault domain, are kept in a cluster record and need a cluster
 * uuid.
 */
#include "platform/kernel_control/info_cluster.h"

#include <algorithm>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Pexa::PexaClusterInfo;
using HostCtl::Pexa::PexaClusterInfoDetailed;
using HostCtl::Pexa::PexaConfigGeneration;
using SimulatedHost::Cluster;
using SimulatedHost::ConfigGeneration;
using SimulatedHost::Host;
using SimulatedHost::Node;
using SimulatedHost::World;

namespace {

std::string GetNodeState(const Host& state, const Cluster& cluster) {
    // The roles are compared by address, not by uuid, so the lookups must return pointers to the
    // nodes of this same `cluster` object, not to copies.
    const Node* self = SimulatedHost::FindSelf(state, cluster);
    if (self == SimulatedHost::GetLeader(cluster)) return "MASTER";
    return self == SimulatedHost::GetBackup(cluster) ? "BACKUP" : "AGENT";
}

}  // namespace

std::shared_ptr<PexaClusterInfo> PexaInfoCluster::GetClusterInfo(bool) const {
    EnterGate("PexaInfoCluster.GetClusterInfo");
    // Having an own cluster is what counts here. Clusters that the host merely knows of don't make
    // the result true.
    return std::make_shared<PexaClusterInfo>(
        PexaClusterInfo{SimulatedHost::GetOwnCluster(*World::Get().Read()) != nullptr});
}

void PexaInfoCluster::GetClusterInfoDetailed(PexaClusterInfoDetailed& info, const std::string& clusterUuid) const {
    EnterGate("PexaInfoCluster.GetClusterInfoDetailed");
    // Old contents are dropped first, so for a cluster that isn't found the caller gets default
    // values and no leftovers from an earlier call.
    info = {};
    const World::Snapshot host = World::Get().Read();
    const Cluster* cluster = SimulatedHost::FindOwnCluster(*host, clusterUuid);
    if (cluster == nullptr) return;
    info.enabled = true;
    info.nodeState = GetNodeState(*host, *cluster);
    info.nodeUuid = host->nodeUuid;
    // One dead node is enough for "UNHEALTHY": with three nodes of which one is dead, the cluster
    // is unhealthy even though the other two work.
    info.health = std::ranges::all_of(cluster->nodes, &Node::alive) ? "HEALTHY" : "UNHEALTHY";
    for (const Node& node : cluster->nodes) {
        // Health uses the stored nodes, but the member list uses the copy returned by Describe,
        // including its `alive` flag. Dead members are left out of the list.
        const Node member = SimulatedHost::Describe(*host, node);
        if (member.alive) info.members.push_back({member.uuid, member.name});
    }
}

std::string PexaInfoCluster::GetFirstClusterUuid() const {
    EnterGate("PexaInfoCluster.GetFirstClusterUuid");
    const World::Snapshot host = World::Get().Read();
    // The host's own cluster takes precedence. Without one, the first cluster in the list that is
    // marked `client` is used, and if there is none either, the result is an empty string.
    if (const Cluster* own = SimulatedHost::GetOwnCluster(*host)) return own->uuid;
    const auto server = std::ranges::find_if(host->clusters, &Cluster::client);
    return server != host->clusters.end() ? server->uuid : "";
}

std::vector<std::string> PexaInfoCluster::GetPexaClusterUuidList() const {
    EnterGate("PexaInfoCluster.GetPexaClusterUuidList");
    std::vector<std::string> uuids;
    const World::Snapshot host = World::Get().Read();
    for (const Cluster& cluster : host->clusters) {
        // Lists just the clusters that have this host as a node. A `client` cluster without such a
        // node is missing here, although IsNodeInPexaCluster returns true for it.
        if (SimulatedHost::FindSelf(*host, cluster) != nullptr) uuids.push_back(cluster.uuid);
    }
    return uuids;
}

bool PexaInfoCluster::IsNodeInPexaCluster(const std::string& clusterUuid) const {
    EnterGate("PexaInfoCluster.IsNodeInPexaCluster");
    const World::Snapshot host = World::Get().Read();
    const Cluster* cluster = SimulatedHost::FindCluster(*host, clusterUuid);
    // An unknown uuid gives false. For a known cluster, either the `client` flag or a node entry
    // for this host is enough.
    return cluster != nullptr && (cluster->client || SimulatedHost::FindSelf(*host, *cluster) != nullptr);
}

std::string PexaInfoCluster::GetModeConfig() const {
    EnterGate("PexaInfoCluster.GetModeConfig");
    return World::Get().Read()->mode;
}

bool PexaInfoCluster::IsComputeMode() const {
    EnterGate("PexaInfoCluster.IsComputeMode");
    return World::Get().Read()->mode == "Mode_Compute";
}

bool PexaInfoCluster::IsPexaKrennEnabled(bool) const {
    EnterGate("PexaInfoCluster.IsPexaKrennEnabled");
    return World::Get().Read()->personality == 2;
}

bool PexaInfoCluster::IsLargeScaleClusterSupport() const {
    EnterGate("PexaInfoCluster.IsLargeScaleClusterSupport");
    return World::Get().Read()->largeScale;
}

void PexaInfoCluster::SetLargeScaleClusterSupport(bool isSupported) const {
    EnterGate("PexaInfoCluster.SetLargeScaleClusterSupport");
    World::Get().Apply([&](Host& state) { state.largeScale = isSupported; });
}

void PexaInfoCluster::UpdateDHCIUnmapState(const std::string& clusterUuid, bool isEnabled) const {
    EnterGate("PexaInfoCluster.UpdateDHCIUnmapState", clusterUuid);
    // Kept per cluster uuid, so a second call for the same cluster replaces the earlier value.
    World::Get().Apply([&](Host& state) { state.settings.unmapStates[clusterUuid] = isEnabled; });
}

PexaConfigGeneration PexaInfoCluster::GetConfigGeneration(const std::string& clusterUuid) const {
    EnterGate("PexaInfoCluster.GetConfigGeneration");
    const World::Snapshot host = World::Get().Read();
    const auto found = std::ranges::find(host->generations, clusterUuid, &ConfigGeneration::cluster);
    // A cluster without a stored generation is not an error: the caller gets a record in which
    // only the cluster uuid is filled in.
    if (found == host->generations.end()) return {.clusterUuid = clusterUuid};
    return {found->saldUuid, found->number, found->time, clusterUuid};
}

std::string PexaInfoFaultDomain::GetHostFaultDomain() const {
    EnterGate("PexaInfoFaultDomain.GetHostFaultDomain");
    return World::Get().Read()->faultDomain;
}

std::string PexaInfoFaultDomain::GetFaultDomainId() const {
    EnterGate("PexaInfoFaultDomain.GetFaultDomainId");
    const World::Snapshot host = World::Get().Read();
    // The id is computed from a temporary node that carries just the host's uuid and fault domain.
    // Both come from one snapshot, so they belong together.
    return SimulatedHost::GetFaultDomainId({.uuid = host->nodeUuid, .faultDomain = host->faultDomain});
}

void PexaInfoFaultDomain::SetHostFaultDomain(const std::string& name) const {
    EnterGate("PexaInfoFaultDomain.SetHostFaultDomain");
    World::Get().Apply([&](Host& state) { state.faultDomain = name; });
}

void PexaInfoFaultDomain::SetDefaultHostFaultDomain() const {
    EnterGate("PexaInfoFaultDomain.SetDefaultHostFaultDomain");
    // The default is stored as an empty name, which GetHostFaultDomain then returns.
    World::Get().Apply([](Host& state) { state.faultDomain.clear(); });
}

void PexaInfoFaultDomain::SetPreferredFaultDomain(const std::string& name, const std::string& clusterUuid) const {
    EnterGate("PexaInfoFaultDomain.SetPreferredFaultDomain");
    // Stored in the cluster record, unlike the host's own fault domain, which SetHostFaultDomain
    // keeps directly in the host.
    World::Get().Apply(
        [&](Host& state) { SimulatedHost::RequireOwnCluster(state, clusterUuid).preferredFaultDomain = name; });
}

std::string PexaInfoFaultDomain::GetWitnessPreferredFdName(const std::string& clusterUuid) const {
    EnterGate("PexaInfoFaultDomain.GetWitnessPreferredFdName", clusterUuid);
    const World::Snapshot host = World::Get().Read();
    return SimulatedHost::RequireOwnCluster(*host, clusterUuid).preferredFaultDomain;
}

void PexaInfoFaultDomain::GetPreferredFaultDomainInfo(const std::string& clusterUuid, std::string& name,
                                                      std::string& id) const {
    EnterGate("PexaInfoFaultDomain.GetPreferredFaultDomainInfo");
    const World::Snapshot host = World::Get().Read();
    name = SimulatedHost::RequireOwnCluster(*host, clusterUuid).preferredFaultDomain;
    // No preferred domain means an empty id as well. Otherwise the id is computed from a node that
    // has the domain name but no uuid, since it stands for a domain and not for a host.
    id = name.empty() ? "" : SimulatedHost::GetFaultDomainId(Node{.faultDomain = name});
}

void PexaInfoCluster::SetHostDecommissionConfig(HostCtl::Pexa::DecommissionState state,
                                                HostCtl::Pexa::DecommissionMode mode, uint32_t version) const {
    EnterGate("PexaInfoCluster.SetHostDecommissionConfig");
    // The three values are replaced together in one Apply, and the getter below takes them from
    // one read, so they stay a matching set.
    World::Get().Apply(
        [&](Host& host) { host.decommission = {static_cast<uint32_t>(state), static_cast<uint32_t>(mode), version}; });
}

void PexaInfoCluster::GetHostDecommissionConfig(HostCtl::Pexa::DecommissionState& state,
                                                HostCtl::Pexa::DecommissionMode& mode, uint32_t& version) const {
    EnterGate("PexaInfoCluster.GetHostDecommissionConfig");
    // Copied by value because the snapshot is a temporary that ends with this statement.
    const SimulatedHost::Decommission known = World::Get().Read()->decommission;
    state = static_cast<HostCtl::Pexa::DecommissionState>(known.state);
    mode = static_cast<HostCtl::Pexa::DecommissionMode>(known.mode);
    version = known.version;
}

}  // namespace KelmCtl::Pexa
