/*
 * Answers questions about this host's cluster by reading the kernel's view and converting it to
 * API objects. The status query translates kernel texts through small tables, and the runtime
 * information is built from the member list without witnesses. Locking is split: the functions for
 * the configuration generation and for large-scale support take the provider lock themselves,
 * while the status, member and runtime queries take none. Results are built in a new object and
 * handed over when complete.
 */
#include "provider/host_state/cluster_status.h"

#include <set>

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/host_state/member_counts.h"
#include "provider/util/text.h"

namespace Hostsvc {

namespace Host = Kor::Pexa::Host;
using HostCtl::Pexa::PexaClusterInfoDetailed;
using Welmo::Ref;

namespace {

// A row with a null `text` matches everything, so it has to be the last one in its table.
struct KernelText {
    const char* text;
    const char* meaning;
};

/// Converts a text of the kernel to the text that the API uses. The last row of the table is the result for all texts
/// that aren't listed.
template <size_t count>
const char* Translate(const KernelText (&table)[count], const std::string& text) {
    for (const KernelText& row : table) {
        // The null test comes first because a std::string can't be compared with a null pointer.
        // The final return is reached only for a table without a null row.
        if (row.text == nullptr || text == row.text) return row.meaning;
    }
    return "";
}

// A disabled cluster is reported as such, whatever text the kernel gives. Otherwise "JOINING"
// becomes the starting state, "STANDALONE" the stopping state, and a text missing from the table
// the error state.
const char* GetNodeState(const PexaClusterInfoDetailed& cluster) {
    static const KernelText kStates[] = {
        {"DISCOVERY", Host::NODESTATE_STARTING}, {"JOINING", Host::NODESTATE_STARTING},
        {"AGENT", Host::NODESTATE_AGENT},        {"MASTER", Host::NODESTATE_MASTER},
        {"BACKUP", Host::NODESTATE_BACKUP},      {"STANDALONE", Host::NODESTATE_STOPPING},
        {nullptr, Host::NODESTATE_ERROR}};
    return cluster.enabled ? Translate(kStates, cluster.nodeState) : Host::NODESTATE_DISABLED;
}

// Unknown has two sources: a disabled cluster, and a kernel text other than the two listed.
const char* GetHealth(const PexaClusterInfoDetailed& cluster) {
    static const KernelText kHealth[] = {{"HEALTHY", Host::HEALTHSTATE_HEALTHY},
                                         {"UNHEALTHY", Host::HEALTHSTATE_UNHEALTHY},
                                         {nullptr, Host::HEALTHSTATE_UNKNOWN}};
    return cluster.enabled ? Translate(kHealth, cluster.health) : Host::HEALTHSTATE_UNKNOWN;
}

}  // namespace

// An empty `wantedCluster` stands for the host's first cluster. If the host isn't in the wanted
// cluster, the function returns normally and `status` keeps what the caller passed, so callers
// have to check it.
void ClusterQueries::QueryHostStatus(Ref<Host::ClusterStatus>& status, const std::string& wantedCluster) {
    const std::string clusterUuid = NormalizeUuid(wantedCluster);
    try {
        const KelmCtl::Pexa::PexaInfoCluster& info = _kernel->GetInfoCluster();
        if (!clusterUuid.empty() && !info.IsNodeInPexaCluster(clusterUuid)) {
            _logger->Log(Welmo::LEVEL_ERROR, "Current node is not joined to cluster %1", clusterUuid);
            return;
        }
        PexaClusterInfoDetailed cluster;
        info.GetClusterInfoDetailed(cluster, clusterUuid);
        const Ref<Host::ClusterStatus> found(new Host::ClusterStatus);
        found->health = std::string(GetHealth(cluster));
        found->nodeState = new Host::ClusterStatus::State;
        found->nodeState->state = std::string(GetNodeState(cluster));
        // With a disabled cluster the uuids stay unset and the result has just health and state.
        // The log line below prints "<unset>" then.
        if (cluster.enabled) {
            found->clusterUuid = clusterUuid.empty() ? info.GetFirstClusterUuid() : clusterUuid;
            found->nodeUuid = cluster.nodeUuid;
            for (const auto& member : cluster.members) found->GetMemberUuids()->push_back(member.uuid);
        }
        // Assigned last, so that an exception from the kernel queries leaves the caller's object
        // unchanged.
        status = found;
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error querying host status: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
    _logger->Log(Welmo::LEVEL_INFO, "Complete, cluster: %1, nodeCount: %2, status: %3",
                 status->clusterUuid.GetValueOr("<unset>"), Pexasvc::Util::GetClusterStatusMemberCount(status.Get()),
                 Ardel::SkipUnsetFormatter(status.Get()));
}

// Returns an empty list, not null, when the host isn't a data node or the cluster is disabled.
Ref<Ardel::DataArray<Host::MembershipInfo>> ClusterQueries::GetMembershipList() const {
    const Ref<Ardel::DataArray<Host::MembershipInfo>> members(new Ardel::DataArray<Host::MembershipInfo>);
    PexaClusterInfoDetailed cluster;
    _kernel->GetInfoCluster().GetClusterInfoDetailed(cluster, "");
    if (_kernel->GetNodeType() != KelmCtl::Pexa::DATA_NODE || !cluster.enabled) return members;
    std::set<std::string> witnesses;
    KelmCtl::Pexa::PexaUtil::GetWitnessNodesFromQuilm(witnesses);
    // An empty set is only logged, because it is also what a cluster without witnesses gives. If
    // the lookup failed instead, witnesses stay in the list as ordinary members.
    if (witnesses.empty()) {
        _logger->Log(Welmo::LEVEL_WARNING,
                     "Unable to retrieve witness host info from QUILM. NODE entry may not pop up completely if it is a "
                     "stretched cluster");
    }
    for (const auto& member : cluster.members) {
        // With members A, B and W and the witness set {W}, the list holds A and B in the kernel's
        // order.
        if (witnesses.contains(member.uuid)) continue;
        const Ref<Host::MembershipInfo> membership(new Host::MembershipInfo);
        membership->nodeUuid = member.uuid;
        membership->hostname = member.hostName;
        members->push_back(membership);
    }
    return members;
}

// Takes no lock. Announcements calls it with the provider lock held and sends the result after
// releasing it.
void ClusterQueries::GetPexaRuntimeInfo(Ref<Host::PexaRuntimeInfo>& info) {
    const Ref<Host::PexaRuntimeInfo> found(new Host::PexaRuntimeInfo);
    found->membershipList = GetMembershipList();
    found->GetDiskIssues();
    info = found;
    _logger->Log(Welmo::LEVEL_INFO, "Complete, nodeCount: %1, runtime info: %2",
                 Pexasvc::Util::GetRuntimeInfoMemberCount(info.Get()), Ardel::SkipUnsetFormatter(info.Get()));
}

void ClusterQueries::GetConfigGeneration(Ref<Kor::Cluster::PexaConfigGeneration>& generation,
                                         const std::string& clusterUuid) {
    const ProviderGuard guard(_lock);
    // Copies the kernel's values while the lock is held. The caller's old object is replaced, not
    // modified, so other holders of it see no change.
    const HostCtl::Pexa::PexaConfigGeneration known =
        _kernel->GetInfoCluster().GetConfigGeneration(NormalizeUuid(clusterUuid));
    generation = new Kor::Cluster::PexaConfigGeneration;
    generation->saldUuid = known.saldUuid;
    generation->genNum = known.number;
    generation->genTime = known.time;
}

void ClusterQueries::UpdateConfigGeneration(const std::string& saldUuid, std::int64_t number, std::int64_t time,
                                            const std::string& clusterUuid) {
    const ProviderGuard guard(_lock);
    // The uuid is normalized here as in GetConfigGeneration(), so both functions address a cluster
    // by the same form of its uuid.
    _kernel->SetConfigGeneration({saldUuid, number, time, NormalizeUuid(clusterUuid)}, false);
}

bool ClusterQueries::IsLargeScaleClusterSupport() {
    // Protects the kernel query, so don't call this with the provider lock held unless that lock
    // can be taken again.
    const ProviderGuard guard(_lock);
    return _kernel->GetInfoCluster().IsLargeScaleClusterSupport();
}

}  // namespace Hostsvc
