/*
 * Joins this host to clusters and removes it from them, and keeps the rest of the provider in
 * step: cached state, directory callbacks, the daemon's services and the host agent's view of the
 * datastores. Controlling the services and searching the datastores release the provider lock, so
 * membership can change in the middle of an operation. It is therefore read again after the
 * services were started or stopped, and after a failed leave. A count of running leave operations
 * keeps the services from staying up while one is under way.
 */
#include "provider/cluster/membership.h"

#include "platform/base_types/hosts.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/monitors/datastores.h"
#include "provider/util/deferred_work.h"
#include "provider/util/owned_text.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::ServiceControlAction;
using PexaMgmt::QuaydConnection;
using Welmo::Ref;
using MoRefs = Ardel::DataArray<Ardel::MoRef>;

namespace {

// Logs the reason, then throws it as a system fault. Callers rely on this never returning:
// GenerateClusterUuid() would otherwise go on with a null text.
[[noreturn]] void Fail(const Welmo::Service::Logger& logger, const char* line, const std::string& reason) {
    logger.Log(Welmo::LEVEL_ERROR, line, reason);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

std::string GenerateClusterUuid(const Welmo::Service::Logger& logger) {
    constexpr const char* kFailure = "Error joining cluster: %1";
    const OwnedText generated(UUID_CreateRandom());
    if (!generated) Fail(logger, kFailure, "UUID generation failure");
    char packed[64];
    if (UUID_PackText(generated.get(), packed, sizeof packed) == 0) {
        Fail(logger, kFailure, std::string("Generated invalid UUID: ") + generated.get());
    }
    logger.Log(Welmo::LEVEL_INFO, "Join generated subcluster UUID: '%1'", packed);
    return packed;
}

/// Returns the datastores of this product that the host agent lists.
Ref<MoRefs> FindPexaDatastores() {
    const Ref<MoRefs> found(new MoRefs);
    QuaydConnection* agent = QuaydConnection::GetInstance();
    Ref<MoRefs> datastores;
    agent->GetDatastoreSystem()->GetDatastore(datastores);
    for (Ardel::MoRef* datastore : *datastores) {
        Ref<Kor::Datastore::Summary> summary;
        agent->CreateStub<Kor::Datastore>(datastore)->GetSummary(summary);
        if (summary->type == "pexa") found->push_back(datastore);
    }
    return found;
}

}  // namespace

void Membership::RefreshLocked() {
    if (_kernel->GetInfoCluster().IsComputeMode() || _state->IsPexaEnabledCachedLocked()) FollowClusters();
}

void Membership::FollowClusters() {
    const PexaQuilmUtil::QuilmUtil directory;
    RegisterQuilmStatusCallback();
    InitDatastoreUpdater();
}

void Membership::JoinCluster(const std::string& clusterUuid, bool isKrenn, int32_t nodeType,
                             const std::string& preferredFaultDomain, int32_t personality) {
    // Read before the join, because afterward the host counts as a member either way. The
    // directory callbacks are registered only with the first cluster, and LeaveCluster()
    // unregisters them with the last.
    const bool wasEnabled = _kernel->GetInfoCluster().GetClusterInfo(true)->enabled;
    std::string uuid = clusterUuid;
    if (uuid.empty()) {
        uuid = GenerateClusterUuid(*_logger);
    } else {
        _logger->Log(Welmo::LEVEL_INFO, "Join given subcluster UUID: '%1'", uuid);
    }
    try {
        // If this throws, the guard below doesn't exist yet, so nothing is followed. Otherwise the
        // guard runs at the end of the try block, after the directory callbacks are registered.
        _kernel->JoinCluster(KelmCtl::Pexa::PexaUtil::StringToPexaUuid(uuid), isKrenn, static_cast<uint32_t>(nodeType),
                             preferredFaultDomain, static_cast<uint32_t>(personality), true, false, false);
        // The host is a member now, so do this even if a later step fails.
        const Welmo::OnExit follow([this] {
            Welmo::System::RunGuarded("FollowClusters", [this] { FollowClusters(); });
            Welmo::System::RunGuarded("RegisterResyncMonitor", _startResyncMonitor);
        });
        _state->InvalidateAllLocked();
        _restoreDecommissionState();
        if (!wasEnabled) _subscriptions->RegisterQuilmCallbacks();
    } catch (const PexaCtlException& e) {
        Fail(*_logger, "Error joining cluster: %1", e.GetMessage());
    }
}

void Membership::NotifyUnmount(const char* event, const Ref<MoRefs>& datastores) {
    if (datastores->empty()) return;
    // Send the notices one after the other, because the agent keeps the one that arrives last.
    const auto queue = Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({"UnmountNotices"});
    // The work runs later, so it holds a reference to the list. `event` is captured as a pointer
    // and must outlive the work, as the string literals passed by the callers do.
    queue->Post(Pexa::PyPexaCommonUtil::WithOpId([event, datastores] {
        QuaydConnection::GetInstance()->GetDatastoreSystem()->NotifyUnmount(event, datastores.Get());
    }));
}

bool Membership::IsMember() const { return _kernel->GetInfoCluster().GetClusterInfo(true)->enabled; }

void Membership::StartServices() {
    try {
        // The host can join and leave clusters while the services start or stop. So check afterward whether they should
        // still run.
        for (bool areStarted = false; (_leavingCount == 0 && IsMember()) != areStarted; areStarted = !areStarted) {
            // If the host leaves during the start, the next check compares false with true, and
            // this line stops the services again. The loop ends once both agree. For a host that
            // isn't a member, it ends at once without a call.
            ControlServices(areStarted ? ServiceControlAction::Stop : ServiceControlAction::Start);
        }
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to start the daemon's services, trying again in 30 s: %1", e);
        _startRetry.Request([self = Ref<Membership>(this)] {
            const ProviderGuard guard(self->_lock);
            self->StartServices();
        });
    }
}

void Membership::ControlServices(ServiceControlAction action) {
    // Releases the lock that the caller holds while the services are controlled, so anything read
    // before the call may be outdated after it.
    const ProviderPause pause(_lock);
    _kernel->ControlServices(action);
}

void Membership::LeaveCluster(const std::string& clusterUuid) {
    std::string uuid = clusterUuid;
    std::vector<std::string> clusters;
    try {
        const KelmCtl::Pexa::PexaInfoCluster& info = _kernel->GetInfoCluster();
        if (uuid.empty()) uuid = info.GetFirstClusterUuid();
        if (!IsMember() || !info.IsNodeInPexaCluster(uuid)) return;
        clusters = info.GetPexaClusterUuidList();
    } catch (const PexaCtlException& e) {
        Fail(*_logger, "Error getting PEXA cluster info: %1", e.GetMessage());
    }
    const bool isLast = clusters.size() == 1;
    Ref<MoRefs> datastores(new MoRefs);
    // Listed up front, because Leave() announces the unmount before it stops the services. If
    // other clusters remain, the list stays empty, and NotifyUnmount() sends nothing.
    if (isLast) {
        const ProviderPause pause(_lock);
        datastores = FindPexaDatastores();
    }
    // Leave() can release the lock, so StartServices() may run meanwhile; a nonzero count makes it
    // leave the services stopped. Leave() returns a std::exception as text instead of passing it
    // on, so that the decrement is reached.
    ++_leavingCount;
    const std::optional<std::string> failure = Leave(uuid, isLast, datastores);
    --_leavingCount;
    _state->InvalidateAllLocked();
    if (failure) {
        NotifyUnmount("FailedUnmount", datastores);
    } else if (isLast) {
        _subscriptions->UnregisterQuilmCallbacks();
        // No directory event tells the host agent that the list of members is empty now, so notify it here.
        _announcements->PostNodeUpdate(KELM_OK);
    }
    // Leave() may have stopped the services before it failed. The count must be lowered before
    // this call, and the fault is thrown after it, so that the services can come back.
    if (isLast) StartServices();  // does nothing unless the host is still a member
    if (failure) Fail(*_logger, "Error leaving PEXA cluster: %1", *failure);
}

// Returns no value on success, or else the text of the first error. A failed call still counts as
// success if the host turns out not to be in the cluster anymore.
std::optional<std::string> Membership::Leave(const std::string& uuid, bool isLast, const Ref<MoRefs>& datastores) {
    try {
        if (isLast) {
            _logger->Log(Welmo::LEVEL_INFO, "Leaving cluster UUID: %1", uuid);
            NotifyUnmount("PreUnmount", datastores);
            ControlServices(ServiceControlAction::Stop);
        }
        _kernel->LeaveCluster(KelmCtl::Pexa::PexaUtil::StringToPexaUuid(uuid), true);
        return std::nullopt;
    } catch (const std::exception& e) {
        std::string failure = e.what();
        try {
            // A script may have removed the host from the cluster while the provider lock was released.
            if (!_kernel->GetInfoCluster().IsNodeInPexaCluster(uuid)) return std::nullopt;
        } catch (const std::exception&) {
            // It is unknown whether the host has left. Return the first failure.
        }
        return failure;
    }
}

// Does nothing unless the host is a member or in compute mode. An empty name selects the default
// fault domain.
void Membership::UpdateFaultDomain(const std::string& name) {
    const KelmCtl::Pexa::PexaInfoCluster& info = _kernel->GetInfoCluster();
    if (!info.GetClusterInfo(true)->enabled && !info.IsComputeMode()) return;
    if (name.empty()) {
        _kernel->GetInfoFaultDomain().SetDefaultHostFaultDomain();
    } else {
        _kernel->GetInfoFaultDomain().SetHostFaultDomain(name);
    }
}

}  // namespace Hostsvc
