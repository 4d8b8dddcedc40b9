#include "provider/cluster/stale_entries.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/entries.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using HostCtl::Lib::Pexa::PexaCtlException;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

/// Throws PexaCtlException if the walk failed before it had reached all entries.
void CheckWalk(const HeaderWalk& walk) {
    const KELM_ReturnStatus status = walk.GetStatus();
    if (status == KELM_OK) return;
    throw PexaCtlException(std::string("The directory can't be read: ") + KelmStatusToString(status));
}

void Delete(const PEXAUUID& cluster, const QUILMEntryHeader& entry) {
    const KELM_ReturnStatus status = QUILM_DeleteEntryForCluster(&entry, 0, 0, &cluster);
    if (status == KELM_OK || status == KELM_NOT_FOUND) return;
    throw PexaCtlException(Welmo::Format("%1 entry %2 can't be deleted: %3", QuilmEntryTypeToString(entry.Type()),
                                         FormatUuidLogArg(&entry.uuid), KelmStatusToString(status)));
}

}  // namespace

void StaleEntries::Stop() { _timer.Stop(); }

void StaleEntries::Schedule() {
    _isActive = _timer.Request([self = Ref<StaleEntries>(this)] { self->CleanupStaleQuilmEntries(); });
}

void StaleEntries::StartCleanupStaleQuilmEntries() {
    if (!PexaUtil::IsStaleEntryCleanupEnabled()) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Skip stale entry cleanup");
        return;
    }
    const ScopedLock guard(_cleanupLock);
    if (_isActive) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Set pending event as cleanup job is in-progress");
        _isPending = true;
        return;
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "Schedule workitem to cleanup stale entries");
    Schedule();
}

void StaleEntries::CleanupStaleQuilmEntries() {
    const Welmo::OnExit end([this] {
        const ScopedLock guard(_cleanupLock);
        _isActive = false;
        if (!std::exchange(_isPending, false)) return;
        _logger->Log(Welmo::LEVEL_VERBOSE, "Re-schedule stale entry cleanup as there is pending event");
        Schedule();
    });
    try {
        CleanupCluster();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to cleanup stale entries: %1", e);
        const ScopedLock guard(_cleanupLock);
        _isPending = true;
    }
}

void StaleEntries::CleanupCluster() {
    const ProviderGuard guard(_lock);
    const std::string uuid = GetOwnClusterUuid(_kernel->GetInfoCluster());
    if (uuid.empty()) {
        _logger->Log(Welmo::LEVEL_WARNING, "Didn't get valid local cluster uuid");
        return;
    }
    const PexaQuilmUtil::QuilmUtil directory;
    const PEXAUUID cluster = PexaUtil::ConvertFromPexaUuidStr(uuid);
    PEXAUUID leader;
    if (!PexaUtil::IsLocalHostQuilmMaster(cluster, leader)) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Skip stale entry cleanup on non-master node");
        return;
    }
    std::exception_ptr failure;  // the first failure; the cleanup continues with the next host
    // Each node writes a HOSTNAME entry. The entry becomes unhealthy when the node disconnects.
    HeaderWalk names(WithFlags(AllEntries(QUILM_TYPE_HOSTNAME, cluster), 0x04));
    while (names.Next()) {
        if (names->IsHealthy()) continue;
        try {
            CleanupStaleQuilmEntriesForCluster(cluster, names->owner);
        } catch (const std::exception&) {
            if (!failure) failure = std::current_exception();
        }
    }
    if (failure) std::rethrow_exception(failure);
    CheckWalk(names);
}

void StaleEntries::CleanupStaleQuilmEntriesForCluster(const PEXAUUID& cluster, const PEXAUUID& node) {
    HeaderWalk member(WithFlags(EntryOf(QUILM_TYPE_NODE, node, cluster), 0x04));
    if (member.Next()) return;  // the node is still a member
    CheckWalk(member);

    const std::string nodeText = PexaUtil::PexaUuidToString(node);
    std::vector<HostCtl::Pexa::UnicastAgentRecord> agents;
    _kernel->ListUnicastAgents(agents, false, "");
    const bool isPartitioned = std::ranges::any_of(agents, [&](const auto& agent) {
        if (agent.hostUuid != nodeText) return false;
        if (agent.clusterUuid.empty()) return true;
        const PEXAUUID ofAgent = PexaUtil::ConvertFromPexaUuidStr(agent.clusterUuid);
        return ofAgent.IsZero() || ofAgent == cluster;
    });
    if (isPartitioned) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Skip partitioned node %1", nodeText);
        return;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Start to cleanup stale entries for %1", nodeText);
    QuilmQuery query{};  // selects all entries that the node wrote
    query.flags = 0x16;
    query.owner = node;
    query.cluster = cluster;
    // Delete the host name last. If this cleanup fails, the next one finds the remaining entries through it.
    for (const bool isName : {false, true}) {
        HeaderWalk entries(query);
        while (entries.Next()) {
            if (entries->IsHealthy()) return;  // the node is connected again
            if ((entries->Type() == QUILM_TYPE_HOSTNAME) == isName) Delete(cluster, *entries);
        }
        CheckWalk(entries);
    }
    _logger->Log(Welmo::LEVEL_INFO, "Done cleaning up stale entries for %1", nodeText);
}

}  // namespace Hostsvc
