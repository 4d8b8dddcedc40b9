/*
 * Keeps the list of clusters in the host's state, with their nodes, and derives from it who leads,
 * which role this host has and which clusters it still uses. Each change of membership edits the
 * node list, counts up the cluster's access generation, and passes the node's directory entries to
 * RestoreEntries() or LeaveEntriesBehind(). A cluster is kept while it has nodes or this host uses
 * its storage; RemoveUnusedClusters() applies this rule. Order matters: the sequence of clusters
 * decides which is the host's first, and the sequence of nodes decides the leader.
 */
#include "platform/simulated_host/clusters.h"

#include <algorithm>
#include <boost/uuid/detail/md5.hpp>
#include <cstring>
#include <set>

#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/entries.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

namespace {

constexpr uint64_t kGigabyte = 1'000'000'000;

// std::as_const selects the const overload; without it, the function would call itself forever.
// The cast is valid because the caller's state isn't const.
Cluster* FindCluster(Host& state, const std::string& uuid) {
    return const_cast<Cluster*>(FindCluster(std::as_const(state), uuid));
}

/// Returns true if this host uses the cluster's storage in one of the ways that ListClusters() describes. Being one of
/// the cluster's nodes isn't enough.
bool IsUsed(const Host& state, const Cluster& cluster) {
    const auto isServerNode = [&](const UnicastAgent& agent) {
        // Types 3 to 6 are nodes of clusters whose storage this host uses.
        return agent.type >= 3 && agent.type <= 6 && ToUuid(agent.cluster) == ToUuid(cluster.uuid);
    };
    return cluster.client || std::ranges::any_of(state.agents, isServerNode) ||
           std::ranges::find(state.settings.datastores, cluster.uuid, &MountedDatastore::cluster) !=
               state.settings.datastores.end();
}

void DropNode(Host& state, Cluster& cluster, const std::string& uuid) {
    // The entries are handled while the node is still in the list. The cluster may be deleted at
    // the end of this function, so callers must not use their reference to it afterwards.
    LeaveEntriesBehind(state, cluster, uuid);
    std::erase_if(cluster.nodes, [&](const Node& node) { return node.uuid == uuid; });
    ++cluster.accessGeneration;
    RemoveUnusedClusters(state);
}

// The count goes down only at living data nodes, because && stops at the first false condition. If
// the list holds a dead data node, a living witness and then two living data nodes, a skip of 1
// passes the first living data node and returns the second.
const Node* FindLivingDataNode(const Cluster& cluster, int skip) {
    for (const Node& node : cluster.nodes) {
        if (node.alive && node.type == DATA_NODE && skip-- == 0) return &node;
    }
    return nullptr;
}

}  // namespace

void CheckClusters(const Host& state) {
    const auto require = [](bool condition, const std::string& complaint) {
        if (!condition) throw PexaCtlException(complaint);
    };
    require(state.personality <= 2, "Unknown personality: " + std::to_string(state.personality));
    std::set<std::string> clusters;
    size_t memberships = 0;
    bool isDataNode = false;
    for (const Cluster& cluster : state.clusters) {
        require(clusters.insert(cluster.uuid).second, "Two clusters have the uuid " + cluster.uuid);
        std::set<std::string> names;
        for (const Node& node : cluster.nodes) {
            require(node.type <= METADATA_NODE, "Unknown node type: " + std::to_string(node.type));
            // This host's own node may lack a name, because Describe() takes it from the host's
            // state.
            require(node.uuid == state.nodeUuid || !node.name.empty(), "A node has no name");
            require(names.insert(node.uuid).second, "Two nodes of a cluster have the uuid " + node.uuid);
        }
        if (const Node* self = FindSelf(state, cluster)) {
            ++memberships;
            isDataNode |= self->type == DATA_NODE;
        }
    }
    require(memberships < 2 || !isDataNode, "Only a witness or a metadata node can be in several clusters");
}

// The 16 bytes of the text's MD5 digest are used as the uuid unchanged. Some callers put a prefix
// such as "node " before a name, so changing a prefix changes the uuids that result from it.
std::string MakeUuid(const std::string& text) {
    boost::uuids::detail::md5 md5;
    md5.process_bytes(text.data(), text.size());
    boost::uuids::detail::md5::digest_type digest;
    md5.get_digest(digest);
    PEXAUUID uuid;
    static_assert(sizeof uuid == sizeof digest);
    std::memcpy(&uuid, digest, sizeof uuid);
    return PexaUuidToText(uuid);
}

PEXAUUID ToUuid(const std::string& text) {
    PEXAUUID uuid{};
    PexaUuidFromText(text, uuid);
    return uuid;
}

const Cluster* FindCluster(const Host& state, const std::string& uuid) {
    const auto found = std::ranges::find(state.clusters, uuid, &Cluster::uuid);
    return found == state.clusters.end() ? nullptr : &*found;
}

const Node* FindSelf(const Host& state, const Cluster& cluster) {
    const auto found = std::ranges::find(cluster.nodes, state.nodeUuid, &Node::uuid);
    return found == cluster.nodes.end() ? nullptr : &*found;
}

// Two passes give the order: own clusters first, then used ones, each group in the order of
// `Host::clusters`. The pointers lead into the state, so don't keep them when clusters are added,
// moved or deleted.
std::vector<const Cluster*> ListClusters(const Host& state) {
    std::vector<const Cluster*> clusters;
    for (const Cluster& cluster : state.clusters) {
        if (FindSelf(state, cluster) != nullptr) clusters.push_back(&cluster);
    }
    for (const Cluster& cluster : state.clusters) {
        if (FindSelf(state, cluster) == nullptr && IsUsed(state, cluster)) clusters.push_back(&cluster);
    }
    return clusters;
}

const Cluster* GetFirstCluster(const Host& state) {
    const std::vector<const Cluster*> clusters = ListClusters(state);
    return clusters.empty() ? nullptr : clusters.front();
}

const Cluster* GetOwnCluster(const Host& state) {
    const auto isOwn = [&](const Cluster& cluster) { return FindSelf(state, cluster) != nullptr; };
    const auto found = std::ranges::find_if(state.clusters, isOwn);
    return found == state.clusters.end() ? nullptr : &*found;
}

const Cluster* FindOwnCluster(const Host& state, const std::string& uuid) {
    if (uuid.empty()) return GetOwnCluster(state);
    const Cluster* cluster = FindCluster(state, uuid);
    return cluster != nullptr && FindSelf(state, *cluster) != nullptr ? cluster : nullptr;
}

const Cluster& RequireOwnCluster(const Host& state, const std::string& uuid) {
    const Cluster* cluster = FindOwnCluster(state, uuid);
    if (cluster == nullptr) {
        throw PexaCtlException(uuid.empty() ? "The host is in no cluster" : "The host is not in cluster " + uuid);
    }
    return *cluster;
}
Cluster& RequireOwnCluster(Host& state, const std::string& uuid) {
    return const_cast<Cluster&>(RequireOwnCluster(std::as_const(state), uuid));
}

NodeType GetNodeType(const Host& state, const Cluster& cluster) {
    const Node* self = FindSelf(state, cluster);
    return self != nullptr ? static_cast<NodeType>(self->type) : CLIENT_NODE;
}

NodeType GetNodeType(const Host& state) {
    const Cluster* cluster = GetOwnCluster(state);
    return cluster != nullptr ? GetNodeType(state, *cluster) : DATA_NODE;
}

// Nothing about leadership is stored. It follows from the order of the nodes, so a returning node
// takes the lead back from the one that replaced it if it comes earlier in the list.
const Node* GetLeader(const Cluster& cluster) { return FindLivingDataNode(cluster, 0); }
const Node* GetBackup(const Cluster& cluster) { return FindLivingDataNode(cluster, 1); }

Node Describe(const Host& state, const Node& node) {
    Node described = node;
    if (node.uuid == state.nodeUuid) {
        described.name = state.hostName;
        described.faultDomain = state.faultDomain;
    }
    return described;
}

std::string GetFaultDomainId(const Node& described) {
    // The prefix keeps a fault domain from getting the uuid of a node with the same name.
    return described.faultDomain.empty() ? described.uuid : MakeUuid("fault domain " + described.faultDomain);
}

std::vector<Disk> ListDisks(const Node& neighbor) {
    std::vector<Disk> disks;
    const auto add = [&](bool isSsd, uint64_t used) {
        const std::string name = neighbor.name + ".disk" + std::to_string(disks.size());
        disks.push_back({.name = name,
                         .size = neighbor.gb * kGigabyte,
                         .used = used,
                         .ssd = isSsd,
                         .storageUuid = MakeUuid(neighbor.uuid + name),
                         .formatVersion = 20,
                         .mounted = true});
    };
    if (neighbor.disks == 0) return disks;
    add(true, 0);
    const uint64_t used = neighbor.usedGb * kGigabyte;
    for (uint64_t i = 0; i < neighbor.disks; ++i) {
        // Subtracting two running totals makes the shares add up to exactly `used`. For 10 GB on 3
        // disks, the shares are 3333333333, 3333333333 and 3333333334 bytes.
        add(false, used * (i + 1) / neighbor.disks - used * i / neighbor.disks);
    }
    return disks;
}

Cluster& GetOrCreateCluster(Host& state, const std::string& uuid) {
    PEXAUUID value;
    if (!PexaUuidFromText(uuid, value) || value.IsZero()) throw PexaCtlException("Invalid cluster uuid: " + uuid);
    const std::string normalized = PexaUuidToText(value);
    if (Cluster* known = FindCluster(state, normalized)) return *known;
    return state.clusters.emplace_back(Cluster{.uuid = normalized});
}

void RemoveUnusedClusters(Host& state) {
    std::erase_if(state.clusters, [&](const Cluster& cluster) {
        if (!cluster.nodes.empty() || IsUsed(state, cluster)) return false;
        // The directory entries written for a cluster are deleted with it, so they don't reappear
        // if a cluster with this uuid is created later.
        std::erase_if(state.entries, [&](const WrittenEntry& entry) { return entry.cluster == cluster.uuid; });
        return true;
    });
}

void JoinCluster(Host& state, const std::string& uuid, uint32_t nodeType, const std::string& preferredFaultDomain,
                 uint32_t personality) {
    if (FindSelf(state, GetOrCreateCluster(state, uuid)) != nullptr) {
        throw PexaCtlException("The host is already in cluster " + uuid);
    }
    // The clusters are sorted by the time at which this host joined them, so move this one to the end.
    const auto joined = std::ranges::find(state.clusters, uuid, &Cluster::uuid);
    std::rotate(joined, joined + 1, state.clusters.end());
    Cluster& cluster = state.clusters.back();
    if (state.personality == 0) state.personality = personality;
    CheckArchitecture(state, state.personality);
    if (!preferredFaultDomain.empty()) cluster.preferredFaultDomain = preferredFaultDomain;
    cluster.nodes.push_back({.uuid = state.nodeUuid, .type = nodeType});
    ++cluster.accessGeneration;
    RestoreEntries(state, cluster, state.nodeUuid);
    state.servicesRunning = true;
}

void LeaveCluster(Host& state, const std::string& uuid) {
    Cluster& cluster = RequireOwnCluster(state, uuid);
    // Must come before DropNode(): a mounted datastore counts as use, so the cluster would
    // otherwise remain after its last node is gone.
    std::erase_if(state.settings.datastores, [&](const auto& datastore) { return datastore.cluster == cluster.uuid; });
    DropNode(state, cluster, state.nodeUuid);
    // A witness or metadata node may still belong to another cluster, which needs the personality
    // and the running services.
    if (GetOwnCluster(state) != nullptr) return;
    state.personality = 0;
    state.servicesRunning = false;
}

void JoinAsClient(Host& state, const std::string& uuid) {
    GetOrCreateCluster(state, uuid).client = true;
    state.mode = "Mode_Compute";
}

void LeaveAsClient(Host& state) {
    for (Cluster& cluster : state.clusters) {
        // std::exchange clears the flag in each cluster, also in those that are skipped because
        // the host wasn't a client or is also a node.
        if (!std::exchange(cluster.client, false) || FindSelf(state, cluster) != nullptr) continue;
        // If the cluster's default datastore was renamed, delete its name. Otherwise, the datastore would stay mounted
        // as an additional one.
        std::erase_if(state.settings.datastores,
                      [&](const MountedDatastore& datastore) { return datastore.uuid == cluster.uuid; });
    }
    RemoveUnusedClusters(state);
    state.mode = "Mode_None";
}

void AddNode(Host& state, const std::string& uuid, Node node) {
    // The uuid depends only on the name, so a node that is removed and added again gets its old
    // uuid, and RestoreEntries() can match it to the entries it left.
    if (node.uuid.empty()) node.uuid = MakeUuid("node " + node.name);
    Cluster& cluster = GetOrCreateCluster(state, uuid);
    cluster.nodes.push_back(node);
    ++cluster.accessGeneration;
    RestoreEntries(state, cluster, node.uuid);
}

Node& GetNeighbor(Host& state, const std::string& name) {
    for (Cluster& cluster : state.clusters) {
        for (Node& node : cluster.nodes) {
            if (node.name == name && node.uuid != state.nodeUuid) return node;
        }
    }
    throw PexaCtlException("There is no neighbor host with the name " + name);
}

void RemoveNode(Host& state, const std::string& name) {
    // Copy the uuid, because DropNode() deletes the node that GetNeighbor() refers to.
    const std::string uuid = GetNeighbor(state, name).uuid;
    for (Cluster& cluster : state.clusters) {
        if (std::ranges::find(cluster.nodes, uuid, &Node::uuid) == cluster.nodes.end()) continue;
        // Return at once, because DropNode() may delete clusters and so invalidate this loop.
        return DropNode(state, cluster, uuid);
    }
}

void ChangeNode(Host& state, const std::string& name, const std::function<void(Node& node)>& change) {
    Node& node = GetNeighbor(state, name);
    const bool wasAlive = node.alive;
    change(node);
    // Only a node that dies or returns changes the access generation; other changes, such as a new
    // disk size, end here.
    if (node.alive == wasAlive) return;
    for (Cluster& cluster : state.clusters) {
        if (std::ranges::find(cluster.nodes, node.uuid, &Node::uuid) != cluster.nodes.end()) ++cluster.accessGeneration;
    }
}

}  // namespace SimulatedHost
