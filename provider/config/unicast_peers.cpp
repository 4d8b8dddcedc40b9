/*
 * Translates between nested configurations (cluster, host, address) and the kernel's flat list of
 * agent records, which has one record per address. The update methods flatten a configuration and
 * hand its records to _agents in a single call. The build methods read the kernel's records and
 * group them by cluster and host again. Server and client clusters share the kernel's list and are
 * told apart by node type. Two kernel switches decide whether records carry thumbprints and NIC
 * types.
 */
#include "provider/config/unicast_peers.h"

#include <algorithm>
#include <set>

#include "platform/base_types/virtual_machines.h"
#include "platform/kernel_control/network_records.h"
#include "platform/kernel_control/switches.h"
#include "types/kor/cluster/fault_domains.h"
#include "types/kor/pexa/remote_clusters.h"

namespace Hostsvc {

using Ardel::DataArray;
using HostCtl::Pexa::UnicastAgentRecord;
using KelmCtl::Pexa::PexaUtil::IsPexaDedicatedNicVornelEnabled;
using KelmCtl::Pexa::PexaUtil::IsPexaWevraDITVornelEnabled;
using Kor::Cluster::PexaUnicastAddressInfo;
using Kor::Pexa::ServerHostUnicastInfo;
using Kor::Pexa::Host::ClientClusterUnicastInfo;
using Kor::Pexa::Host::ClientHostUnicastInfo;
using Kor::Pexa::Host::ServerClusterUnicastInfo;
using Kor::Vm::CertThumbprint;
using Welmo::Ref;

namespace {

/// Returns the kernel's number for the type of a host in another cluster. If the type is unset, as in a configuration
/// that BuildServerClusterUnicastConfig() returned, keeps the type that the kernel has stored for this host.
uint32_t GetNodeType(const ServerHostUnicastInfo& host, const std::string& cluster,
                     const std::vector<UnicastAgentRecord>& present) {
    // Both host and cluster must match. For example, if the kernel has host H in cluster C as
    // kRemoteWitness, an update of H in C without a type keeps kRemoteWitness. A host that isn't
    // found becomes kRemoteNode.
    if (!host.nodeType.IsSet()) {
        const auto isSame = [&](const UnicastAgentRecord& agent) {
            return IsServerNode(agent.nodeType) && agent.hostUuid == host.hostUuid && agent.clusterUuid == cluster;
        };
        const auto known = std::ranges::find_if(present, isSame);
        return known != present.end() ? known->nodeType : kRemoteNode;
    }
    const std::string& type = host.nodeType.GetValue();
    if (type == Kor::Pexa::Host::SERVERNODETYPE_REMOTE_WITNESS_NODE) return kRemoteWitness;
    // A type string that is neither witness nor metadata node becomes kRemoteNode without an
    // error.
    return type == Kor::Pexa::Host::SERVERNODETYPE_REMOTE_METADATA_NODE ? kRemoteMetadataNode : kRemoteNode;
}

// Takes the first SHA-256 entry, even if its thumbprint is empty. Entries without a hash algorithm
// are skipped. Returns an empty string if nothing matches.
std::string GetPreferredThumbprint(const DataArray<CertThumbprint>& thumbprints) {
    for (const CertThumbprint* known : thumbprints) {
        if (known->hashAlgorithm.GetValueOr("") != CertThumbprint::HASHALGORITHM_SHA256) continue;
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_VERBOSE, "Got preferred thumbprint %1.",
                                                    known->thumbprint);
        return known->thumbprint;
    }
    return "";
}

// A missing thumbprint is logged but isn't an error: the host's records are still created, with an
// empty thumbprint.
std::string FindThumbprint(const std::string& host, const DataArray<CertThumbprint>& thumbprints) {
    std::string thumbprint = GetPreferredThumbprint(thumbprints);
    if (thumbprint.empty()) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Got empty thumbprint for host %1.", host);
    }
    return thumbprint;
}

// An unset port becomes kDefaultUnicastPort. An unset nicType becomes "pexa" if the dedicated NIC
// switch is on; if it is off, nicType is empty even if the address has one. In the same way, the
// thumbprint is dropped while the encryption switch is off.
UnicastAgentRecord MakeAgent(const std::string& host, uint32_t nodeType, const std::string& cluster,
                             const PexaUnicastAddressInfo& address, const std::string& thumbprint) {
    return {.hostUuid = host,
            .nodeType = nodeType,
            .address = address.address,
            .port = static_cast<uint32_t>(address.port.GetValueOr(HostCtl::Pexa::kDefaultUnicastPort)),
            .thumbprint = IsPexaWevraDITVornelEnabled() ? thumbprint : "",
            .clusterUuid = cluster,
            .nicType = IsPexaDedicatedNicVornelEnabled() ? address.nicType.GetValueOr("pexa") : ""};
}

Ref<PexaUnicastAddressInfo> MakeAddress(const UnicastAgentRecord& agent) {
    const Ref<PexaUnicastAddressInfo> address(new PexaUnicastAddressInfo);
    address->address = agent.address;
    address->port = static_cast<int>(agent.port);
    address->nicType = agent.nicType;
    return address;
}

// Returns an empty list, not null, for an agent without a thumbprint. The entry is labelled
// SHA-256 because GetPreferredThumbprint() accepts no other algorithm, so it is found again when a
// client sends the configuration back.
Ref<DataArray<CertThumbprint>> MakeThumbprints(const UnicastAgentRecord& agent) {
    const Ref<DataArray<CertThumbprint>> thumbprints(new DataArray<CertThumbprint>);
    if (agent.thumbprint.empty()) return thumbprints;
    const Ref<CertThumbprint> thumbprint(new CertThumbprint);
    thumbprint->thumbprint = agent.thumbprint;
    thumbprint->hashAlgorithm = std::string(CertThumbprint::HASHALGORITHM_SHA256);
    thumbprints->push_back(thumbprint);
    return thumbprints;
}

/// Finds the item whose `property` has this value. If there is none, adds a new item. The second result is true if the
/// item is new.
template <class T>
std::pair<T*, bool> GetItem(DataArray<T>& items, std::string T::* property, const std::string& value) {
    for (T* item : items) {
        if (item->*property == value) return {item, false};
    }
    // The list holds the item too, so the returned raw pointer stays valid after this local Ref is
    // gone.
    const Ref<T> item(new T);
    item.Get()->*property = value;
    items.push_back(item);
    return {item.Get(), true};
}

}  // namespace

void UnicastPeers::UpdateServerClusterUnicastConfig(ServerClusters& config, bool skipLocalCheck) {
    // Must be read before the update below, because GetNodeType() looks up the previously stored
    // types in it.
    const std::vector<UnicastAgentRecord> present = ListAgents();
    std::vector<UnicastAgentRecord> agents;
    for (ServerClusterUnicastInfo* cluster : *config.GetRemoteUnicastConfig()) {
        for (ServerHostUnicastInfo* host : *cluster->GetUnicastInfo()) {
            const uint32_t nodeType = GetNodeType(*host, cluster->clusterUuid, present);
            // MakeAgent() would drop the thumbprint anyway if the switch is off. Skipping the
            // search also avoids a needless warning.
            const std::string thumbprint =
                IsPexaWevraDITVornelEnabled() ? FindThumbprint(host->hostUuid, *host->GetThumbprintList()) : "";
            // A host with two addresses gives two records with the same type and thumbprint. A
            // host without addresses gives none.
            for (const PexaUnicastAddressInfo* address : *host->GetUnicastSpec()) {
                agents.push_back(MakeAgent(host->hostUuid, nodeType, cluster->clusterUuid, *address, thumbprint));
            }
        }
    }
    _agents->UpdateUnicastAgents(agents, skipLocalCheck, UnicastAgents::SERVER_CLUSTERS);
}

void UnicastPeers::UpdateClientClusterUnicastConfig(ClientClusters& config) {
    std::vector<UnicastAgentRecord> agents;
    std::set<std::string> clusters;
    for (ClientClusterUnicastInfo* cluster : *config.GetRemoteUnicastConfig()) {
        // Added before the hosts are visited, so a cluster without hosts or addresses is in the
        // set as well.
        clusters.insert(cluster->clusterUuid);
        for (ClientHostUnicastInfo* host : *cluster->GetUnicastInfo()) {
            const std::string thumbprint = FindThumbprint(host->hostUuid, *host->GetThumbprintList());
            for (const PexaUnicastAddressInfo* address : *host->GetUnicastSpec()) {
                agents.push_back(MakeAgent(host->hostUuid, kClientNode, cluster->clusterUuid, *address, thumbprint));
            }
        }
    }
    _agents->UpdateUnicastAgents(agents, false, UnicastAgents::CLIENT_CLUSTERS);
    // Comes after the agent update: if that throws, the setting store isn't touched.
    _kernel->GetInfoSettingStore().RemoveClientClustersFromSettingStore(clusters);
}

std::vector<UnicastAgentRecord> UnicastPeers::ListAgents() const {
    std::vector<UnicastAgentRecord> agents;
    _kernel->ListUnicastAgents(agents, false, "");
    return agents;
}

Ref<UnicastPeers::ServerClusters> UnicastPeers::BuildServerClusterUnicastConfig() const {
    const std::vector<UnicastAgentRecord> agents = ListAgents();
    if (agents.empty()) return nullptr;
    const Ref<ServerClusters> config(new ServerClusters);
    for (const UnicastAgentRecord& agent : agents) {
        if (!IsServerNode(agent.nodeType)) continue;
        // Records of one host needn't be adjacent. Two records with the same cluster and host but
        // different addresses end up as one host with two addresses.
        auto* cluster =
            GetItem(*config->GetRemoteUnicastConfig(), &ServerClusterUnicastInfo::clusterUuid, agent.clusterUuid).first;
        const auto [host, isNew] =
            GetItem(*cluster->GetUnicastInfo(), &ServerHostUnicastInfo::hostUuid, agent.hostUuid);
        // Later records of this host add just their address. The update gives a host's records the
        // same thumbprint, so the first one is enough.
        if (isNew && IsPexaWevraDITVornelEnabled()) host->thumbprintList = MakeThumbprints(agent);
        host->GetUnicastSpec()->push_back(MakeAddress(agent));
    }
    // The getter creates the list if needed, so a configuration without server agents has an empty
    // list. This differs from the null result above, which means that the kernel has no agents at
    // all.
    config->GetRemoteUnicastConfig();
    return config;
}

Ref<UnicastPeers::ClientClusters> UnicastPeers::BuildClientClusterUnicastConfig() const {
    const std::vector<UnicastAgentRecord> agents = ListAgents();
    if (agents.empty()) {
        _logger->Log(Welmo::LEVEL_INFO, "No unicast agent is found.");
        return nullptr;
    }
    const Ref<ClientClusters> config(new ClientClusters);
    for (const UnicastAgentRecord& agent : agents) {
        if (agent.nodeType != kClientNode) continue;
        const auto [cluster, isNewCluster] =
            GetItem(*config->GetRemoteUnicastConfig(), &ClientClusterUnicastInfo::clusterUuid, agent.clusterUuid);
        if (isNewCluster) {
            _logger->Log(Welmo::LEVEL_INFO, "Add new cluster unicast config for client cluster %1.", agent.clusterUuid);
        }
        const auto [host, isNew] =
            GetItem(*cluster->GetUnicastInfo(), &ClientHostUnicastInfo::hostUuid, agent.hostUuid);
        // The thumbprint comes from the first record of the host, as for server clusters, but here
        // the list is set whether or not the encryption switch is on.
        if (isNew) {
            _logger->Log(Welmo::LEVEL_INFO, "Add host unicast config for host %1", agent.hostUuid);
            host->thumbprintList = MakeThumbprints(agent);
        }
        _logger->Log(Welmo::LEVEL_INFO, "Add unicast address info for host %1", agent.hostUuid);
        host->GetUnicastSpec()->push_back(MakeAddress(agent));
    }
    config->GetRemoteUnicastConfig();
    return config;
}

}  // namespace Hostsvc
