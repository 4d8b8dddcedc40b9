// The clusters that the simulated host knows, and their nodes. The functions change only the state that they are given.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Throws PexaCtlException if the clusters are inconsistent.
void CheckClusters(const Host& state);

/// Generates a uuid from a text. The same text always gives the same uuid.
std::string MakeUuid(const std::string& text);
/// Parses a uuid. Returns the zero uuid if the text is malformed.
PEXAUUID ToUuid(const std::string& text);

const Cluster* FindCluster(const Host& state, const std::string& uuid);
/// Returns this host's node in the cluster, or null if the host isn't one of the cluster's nodes.
const Node* FindSelf(const Host& state, const Cluster& cluster);
/// Lists the clusters that this host is a node of, followed by those whose storage it only uses. The first cluster in
/// this list is called the host's first cluster. The host uses a cluster's storage if it is a compute client of the
/// cluster, mounts one of its datastores, or has some of its nodes in `Host::agents`.
std::vector<const Cluster*> ListClusters(const Host& state);
/// Returns the first cluster of ListClusters(), or null if there is none.
const Cluster* GetFirstCluster(const Host& state);
/// Returns the first cluster that this host is a node of, or null if there is none.
const Cluster* GetOwnCluster(const Host& state);
/// Returns the cluster with this uuid if the host is one of its nodes, otherwise null. An empty uuid means the first
/// cluster that the host is a node of.
const Cluster* FindOwnCluster(const Host& state, const std::string& uuid);
/// Like FindOwnCluster(), but throws PexaCtlException instead of returning null.
const Cluster& RequireOwnCluster(const Host& state, const std::string& uuid);
Cluster& RequireOwnCluster(Host& state, const std::string& uuid);
/// Returns this host's role in a cluster. A host that isn't a node of the cluster is its client.
NodeType GetNodeType(const Host& state, const Cluster& cluster);
/// Returns this host's role in the first cluster that it is a node of, or DATA_NODE if there is none.
NodeType GetNodeType(const Host& state);

/// Returns the node that leads the cluster: the first living data node. Returns null if there is none.
const Node* GetLeader(const Cluster& cluster);
/// Returns the second living data node, or null if there is none.
const Node* GetBackup(const Cluster& cluster);

/// Returns a copy of the node that includes its name and fault domain. For this host's own node, `Cluster::nodes`
/// doesn't contain them.
Node Describe(const Host& state, const Node& node);
/// Returns the id of a node's fault domain, which is generated from the fault domain's name. If the node has no fault
/// domain, the id is the node's uuid. Pass a node that Describe() returned, because `Cluster::nodes` doesn't contain
/// this host's fault domain.
std::string GetFaultDomainId(const Node& described);
/// Lists the disks of another host, beginning with its cache disk.
std::vector<Disk> ListDisks(const Node& neighbor);

// The next functions change the state. If one throws PexaCtlException, the state may be partly changed, so discard it.

/// Returns the cluster with this uuid. Creates the cluster if it doesn't exist.
Cluster& GetOrCreateCluster(Host& state, const std::string& uuid);
/// Deletes the clusters that have no nodes and whose storage this host doesn't use.
void RemoveUnusedClusters(Host& state);
/// Adds this host to the cluster as its last node. Creates the cluster if it doesn't exist. The personality is used
/// only if the host doesn't have one yet.
void JoinCluster(Host& state, const std::string& uuid, uint32_t nodeType, const std::string& preferredFaultDomain,
                 uint32_t personality);
void LeaveCluster(Host& state, const std::string& uuid);
void JoinAsClient(Host& state, const std::string& uuid);
void LeaveAsClient(Host& state);

/// Adds another host to a cluster. Creates the cluster if it doesn't exist.
void AddNode(Host& state, const std::string& cluster, Node node);
void RemoveNode(Host& state, const std::string& name);
/// Calls `change` to change the neighbor host with this name. If the neighbor dies or returns, this also increases the
/// access generation of its cluster.
void ChangeNode(Host& state, const std::string& name, const std::function<void(Node& node)>& change);
Node& GetNeighbor(Host& state, const std::string& name);

}  // namespace SimulatedHost
