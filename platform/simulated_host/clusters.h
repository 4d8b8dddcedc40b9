// The clusters that the simulated host knows, its neighbours in them, and the datastores that come with them. Functions
// without side effects beyond the state they are given.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

void CheckClusters(const Host& state);

/// A uuid made from a text: the same text gives the same one.
std::string MakeUuid(const std::string& text);
/// Zero for a text that is none.
PEXAUUID ToUuid(const std::string& text);

const Cluster* FindCluster(const Host& state, const std::string& uuid);
/// This host's node of the cluster; null for none.
const Node* FindSelf(const Host& state, const Cluster& cluster);
/// The clusters that this host is a node of, then those that it is a client of: as its mode says, by a datastore, or
/// while it knows their nodes. The first one is its first cluster.
std::vector<const Cluster*> ListClusters(const Host& state);
/// Null for none.
const Cluster* GetFirstCluster(const Host& state);
/// The first cluster that this host is a node of; null for none.
const Cluster* GetOwnCluster(const Host& state);
/// The cluster of this uuid, or the first one for an empty uuid, that this host is a node of. Null for none.
const Cluster* FindOwnCluster(const Host& state, const std::string& uuid);
/// The same; throws PexaCtlException for none.
const Cluster& RequireOwnCluster(const Host& state, const std::string& uuid);
Cluster& RequireOwnCluster(Host& state, const std::string& uuid);
/// Its part in a cluster that ListClusters has.
NodeType GetNodeType(const Host& state, const Cluster& cluster);
/// Its part in its first cluster; a data node without one.
NodeType GetNodeType(const Host& state);

/// The first living data node, and the second one; null for none.
const Node* GetLeader(const Cluster& cluster);
const Node* GetBackup(const Cluster& cluster);

/// The node with its name and fault domain, also when it is this host.
Node Describe(const Host& state, const Node& node);
/// The fault domain's id: made from its name, without one the node's uuid.
std::string GetFaultDomainId(const Node& described);
/// A neighbor's disks, the cache disk first.
std::vector<Disk> ListDisks(const Node& neighbor);

// Changes. They throw PexaCtlException, and the state is then to be dropped.

/// The cluster of this uuid, made when there is none.
Cluster& MakeCluster(Host& state, const std::string& uuid);
/// Those without nodes that the host is no client of.
void ForgetUnusedClusters(Host& state);
/// This host becomes the last node; an unknown cluster is made. The personality counts for a host without one.
void JoinCluster(Host& state, const std::string& uuid, uint32_t nodeType, const std::string& preferredFaultDomain,
                 uint32_t personality);
void LeaveCluster(Host& state, const std::string& uuid);
void JoinAsClient(Host& state, const std::string& uuid);
void LeaveAsClient(Host& state);

/// Adds a neighbor, if need be with its cluster.
void AddNode(Host& state, const std::string& cluster, Node node);
void RemoveNode(Host& state, const std::string& name);
/// The neighbor of this name, to be changed by `change`. That it dies or returns is seen here.
void ChangeNode(Host& state, const std::string& name, const std::function<void(Node& node)>& change);
Node& GetNeighbor(Host& state, const std::string& name);

}  // namespace SimulatedHost
