/*
 * Brings the kernel's list of unicast agents in line with a requested list, or clears it of the
 * nodes of other clusters. An update reads the kernel's current list, compares it with the
 * request, collects removals and additions, and only then applies them, removals first. The
 * directory decides whether a server cluster is known; agents of unknown server clusters are
 * neither added nor removed. Nothing is cached between calls, so each call starts from what the
 * kernel reports. Errors from the kernel or the directory reach the caller as SystemError.
 */
#include "provider/cluster/unicast_agents.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using HostCtl::Network::Ipv4Address;
using HostCtl::Pexa::PexaIpAddress;
using HostCtl::Pexa::UnicastAgentRecord;

namespace {

constexpr uint32_t kMaxPort = 65535;

/// Returns true if the agents are the same address of the same node. Their other settings can differ.
bool IsSameAddress(const UnicastAgentRecord& one, const UnicastAgentRecord& other) {
    // The port is part of the identity, so one node with the same address and two ports has two
    // agents.
    return one.hostUuid == other.hostUuid && one.address == other.address && one.port == other.port &&
           one.clusterUuid == other.clusterUuid;
}

/// Returns the type of the interface that the agent uses. Agents that were added without one use the storage traffic's
/// interface.
std::string GetNicType(const UnicastAgentRecord& agent) { return agent.nicType.empty() ? "pexa" : agent.nicType; }

/// Returns true if the directory knows the cluster. A zero uuid means the host's first cluster. Throws PexaCtlException
/// if the directory can't be read: returning false would make the callers skip the cluster's agents.
bool IsClusterKnown(const std::string& clusterUuid) {
    PEXAUUID cluster = KelmCtl::Pexa::PexaUtil::ConvertFromPexaUuidStr(clusterUuid);
    PEXAUUID first{};
    if (FindFirstCluster(first) == KELM_SHUTTING_DOWN) return false;  // a host outside any cluster has no directory
    // `first` was filled by the lookup above, which therefore has to come before this line even
    // when the caller names a cluster.
    if (cluster.IsZero()) cluster = first;
    const PexaQuilmUtil::QuilmUtil directory;
    uint32_t word = 0;
    const KELM_ReturnStatus status = QUILM_GetStatusForCluster(&cluster, &word);
    // KELM_SHUTTING_DOWN means that this host has just left its cluster.
    if (status != KELM_OK && status != KELM_NOT_FOUND && status != KELM_SHUTTING_DOWN) {
        throw HostCtl::Lib::Pexa::PexaCtlException("Failed to read the directory's status of cluster " + clusterUuid +
                                                   ": " + KelmStatusToString(status));
    }
    // Only the lowest bit counts: a word of 5 means that the cluster is known, a word of 4 that it
    // isn't. The word starts at 0, so a cluster without a status counts as unknown.
    return (word & 1) != 0;
}

// Throws instead of returning an empty address, so that callers can detect invalid text before
// they change anything.
PexaIpAddress ParsePexaIpAddress(const std::string& text) {
    if (Ipv4Address::IsValidAddress(text)) return PexaIpAddress::Ipv4(text);
    if (HostCtl::Network::Ipv6Address::IsValidAddress(text)) return PexaIpAddress::Ipv6(text);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("Invalid IP address: " + text);
}

// Pairs an agent with its parsed address, so that no parsing is left to fail while the changes are
// applied.
struct AgentChange {
    UnicastAgentRecord agent;
    PexaIpAddress address;
};

}  // namespace

void UnicastAgents::CheckAreRemote(const std::vector<Record>& agents) const {
    const std::string own = _kernel->GetInfoCluster().GetFirstClusterUuid();
    for (const Record& agent : agents) {
        // The same uuid can be written in several ways, so convert it to its standard form before the comparison.
        const PEXAUUID cluster =
            agent.clusterUuid.empty() ? PEXAUUID{} : KelmCtl::Pexa::PexaUtil::ConvertFromPexaUuidStr(agent.clusterUuid);
        // An empty or zero uuid stands for the host's own cluster, so such an agent is refused
        // too. The first refused agent ends the check.
        if (!cluster.IsZero() && KelmCtl::Pexa::PexaUtil::PexaUuidToString(cluster) != own) continue;
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to add unicast agent %1:%2 for node %3 in local cluster.",
                     agent.address, agent.port, agent.hostUuid);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(
            Welmo::Format("Failed to add unicast agent %1:%2 for node %3 in local cluster", agent.address, agent.port,
                          agent.hostUuid));
    }
}

void UnicastAgents::UpdateUnicastAgents(const std::vector<Record>& requested, bool skipLocalCheck, Scope scope) {
    try {
        // These two switches decide which settings count in the comparison below: thumbprint and
        // node type only with transit encryption, the interface type only with dedicated
        // interfaces.
        const bool isTransitEncrypted = KelmCtl::Pexa::PexaUtil::IsPexaWevraDITVornelEnabled();
        const bool hasNicTypes = KelmCtl::Pexa::PexaUtil::IsPexaDedicatedNicVornelEnabled();
        std::vector<Record> present;
        _kernel->ListUnicastAgents(present, false, "");
        if (!skipLocalCheck) CheckAreRemote(requested);
        std::vector<Record> wanted;
        for (const Record& agent : requested) {  // skip agents that are listed twice
            // Entries that differ only in thumbprint, node type or interface type count as the
            // same agent here, and the first one in the request wins.
            const auto isSame = [&](const Record& known) { return IsSameAddress(known, agent); };
            if (std::ranges::none_of(wanted, isSame)) wanted.push_back(agent);
        }
        // An agent whose settings differ counts as absent in both directions, which turns a
        // changed setting into a removal and an addition. For example, with transit encryption, a
        // new thumbprint for the same address makes the present agent unwanted and the wanted one
        // missing. An empty interface type equals "pexa", so it causes no replacement.
        const auto has = [&](const std::vector<Record>& agents, const Record& agent) {
            return std::ranges::any_of(agents, [&](const Record& other) {
                return IsSameAddress(other, agent) && (!hasNicTypes || GetNicType(other) == GetNicType(agent)) &&
                       (!isTransitEncrypted ||
                        (other.thumbprint == agent.thumbprint && other.nodeType == agent.nodeType));
            });
        };
        // Limits removals to the agents that this update is responsible for. With transit
        // encryption, an update for CLIENT_CLUSTERS leaves types 3 to 6 alone, and one for
        // SERVER_CLUSTERS leaves type 8 alone. Without it, the scope is ignored and only server
        // nodes are managed.
        const auto isManaged = [&](const Record& agent) {
            if (!isTransitEncrypted) return IsServerNode(agent.nodeType) && IsClusterKnown(agent.clusterUuid);
            if (scope == CLIENT_CLUSTERS) return agent.nodeType == kClientNode;
            return IsServerNode(agent.nodeType) && IsClusterKnown(agent.clusterUuid);
        };

        // Find all changes and parse all addresses before the first change, so that an invalid request changes nothing.
        std::vector<AgentChange> removals;
        std::vector<AgentChange> additions;
        for (const Record& agent : present) {
            // Agents of other types, such as 7, are never touched. Type 8 is only considered with
            // transit encryption.
            if (!IsServerNode(agent.nodeType) && !(isTransitEncrypted && agent.nodeType == kClientNode)) continue;
            if (has(wanted, agent)) {
                _logger->Log(Welmo::LEVEL_INFO, "No change to existing unicast agent %1:%2for node %3 in cluster %4",
                             agent.address, agent.port, agent.hostUuid, agent.clusterUuid);
            } else if (isManaged(agent)) {
                _logger->Log(Welmo::LEVEL_INFO, "Removing existing unicast agent %1:%2 for node %3 in cluster %4",
                             agent.address, agent.port, agent.hostUuid, agent.clusterUuid);
                removals.push_back({agent, ParsePexaIpAddress(agent.address)});
            }
        }
        for (const Record& agent : wanted) {
            // This mirrors `isManaged`: client clusters aren't looked up in the directory for
            // removals, so they aren't for additions either.
            const bool needsCluster = !isTransitEncrypted || scope == SERVER_CLUSTERS;
            // The comparison comes first, so that agents which are already present cost no
            // directory query.
            if (has(present, agent) || (needsCluster && !IsClusterKnown(agent.clusterUuid))) continue;
            const PexaIpAddress address = ParsePexaIpAddress(agent.address);
            // Port 65535 passes and 65536 doesn't. The cast makes the message show 4294967295 as
            // -1.
            if (agent.port > kMaxPort) {
                Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(
                    Welmo::Format("Invalid port for %1: %2", agent.address, static_cast<int32_t>(agent.port)));
            }
            _logger->Log(Welmo::LEVEL_INFO, "Adding unicast agents %1:%2 for node %3 in cluster %4", agent.address,
                         agent.port, agent.hostUuid, agent.clusterUuid);
            additions.push_back({agent, address});
        }

        // Removals must come first. A replaced agent is in both lists with the same address, and a
        // removal doesn't name the thumbprint or interface, so in the opposite order it couldn't
        // tell the old agent from the new one. Changes made before the kernel refuses one are
        // kept; the next update compares with the kernel's list again.
        for (const auto& [agent, address] : removals) {
            _kernel->RemoveUnicastAgent(agent.hostUuid, address, agent.port, agent.nodeType, false, agent.clusterUuid,
                                        skipLocalCheck);
        }
        // The thumbprint is only passed on with transit encryption; otherwise the kernel gets an
        // empty one.
        for (const auto& [agent, address] : additions) {
            _kernel->GetInfoNetwork().AddUnicastAgent(agent.hostUuid, agent.nodeType, true, address, agent.port, false,
                                                      "", "", isTransitEncrypted ? agent.thumbprint : "",
                                                      agent.clusterUuid, agent.nicType);
        }
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error updating unicast agent: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

// Unlike an update, this asks neither the directory nor the encryption switch. Agents are
// therefore also removed if their cluster is no longer known or if encryption has been turned off
// since they were added.
void UnicastAgents::RemoveUnicastAgents(bool wasClient) {
    try {
        std::vector<Record> present;
        _kernel->ListUnicastAgents(present, false, "");
        for (const Record& agent : present) {
            // Keeps types outside 3 to 6 and 8, which don't belong to nodes of other clusters.
            if (!IsServerNode(agent.nodeType) && agent.nodeType != kClientNode) continue;
            _logger->Log(Welmo::LEVEL_INFO, "Removing unicast agent %1:%2 for node %3 in former cluster %4",
                         agent.address, agent.port, agent.hostUuid, agent.clusterUuid);
            // `wasClient` takes the place of the `skipLocalCheck` that UpdateUnicastAgents()
            // passes here.
            _kernel->RemoveUnicastAgent(agent.hostUuid, ParsePexaIpAddress(agent.address), agent.port, agent.nodeType,
                                        false, agent.clusterUuid, wasClient);
        }
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error removing unicast agents: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

}  // namespace Hostsvc
