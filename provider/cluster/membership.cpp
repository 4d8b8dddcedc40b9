#include "provider/cluster/membership.h"

#include <algorithm>

#include "platform/base_types/hosts.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/monitors/datastores.h"
#include "provider/util/deferred_work.h"
#include "provider/util/owned_text.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::ServiceControlAction;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using PexaMgmt::QuaydConnection;
using Welmo::Ref;
using MoRefs = Ardel::DataArray<Ardel::MoRef>;

namespace {

constexpr const char* kNone = "Mode_None";
constexpr const char* kCompute = "Mode_Compute";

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

/// The storage datastores that the host agent shows.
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
    if (_kernel->GetInfoCluster().IsComputeMode() || _state->IsPexaEnabledCachedLocked()) FollowServerClusters();
}

void Membership::FollowServerClusters() {
    const PexaQuilmUtil::QuilmUtil directory;
    RegisterQuilmStatusCallback();
    InitDatastoreUpdater();
}

void Membership::JoinCluster(const std::string& clusterUuid, bool isKrenn, int32_t nodeType,
                             const std::string& preferredFaultDomain, int32_t personality) {
    const bool wasEnabled = _kernel->GetInfoCluster().GetClusterInfo(true)->enabled;
    std::string uuid = clusterUuid;
    if (uuid.empty()) {
        uuid = GenerateClusterUuid(*_logger);
    } else {
        _logger->Log(Welmo::LEVEL_INFO, "Join given subcluster UUID: '%1'", uuid);
    }
    try {
        _kernel->JoinCluster(KelmCtl::Pexa::PexaUtil::StringToPexaUuid(uuid), isKrenn, static_cast<uint32_t>(nodeType),
                             preferredFaultDomain, static_cast<uint32_t>(personality), true, false, false);
        _state->InvalidateAllLocked();
        _restoreDecommissionState();
        if (!wasEnabled) _subscriptions->RegisterQuilmCallbacks();
    } catch (const PexaCtlException& e) {
        Fail(*_logger, "Error joining cluster: %1", e.GetMessage());
    }
}

void Membership::NotifyUnmount(const char* event, const Ref<MoRefs>& datastores) {
    if (datastores->empty()) return;
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([event, datastores] {
        QuaydConnection::GetInstance()->GetDatastoreSystem()->NotifyUnmount(event, datastores.Get());
    });
}

void Membership::StopServices() {
    const ProviderPause pause(_lock);  // services that end may call the provider
    _kernel->ControlServices(ServiceControlAction::Stop);
}

void Membership::LeaveCluster(const std::string& clusterUuid) {
    std::string uuid = clusterUuid;
    std::vector<std::string> clusters;
    try {
        const KelmCtl::Pexa::PexaInfoCluster& info = _kernel->GetInfoCluster();
        if (uuid.empty()) uuid = info.GetFirstClusterUuid();
        if (!info.GetClusterInfo(true)->enabled || !info.IsNodeInPexaCluster(uuid)) return;
        clusters = info.GetPexaClusterUuidList();
    } catch (const PexaCtlException& e) {
        Fail(*_logger, "Error getting PEXA cluster info: %1", e.GetMessage());
    }
    const bool isLast = clusters.size() == 1;
    Ref<MoRefs> datastores(new MoRefs);
    try {
        if (isLast) {
            {
                const ProviderPause pause(_lock);
                datastores = FindPexaDatastores();
            }
            _logger->Log(Welmo::LEVEL_INFO, "Leaving cluster UUID: %1", uuid);
            NotifyUnmount("PreUnmount", datastores);
            StopServices();
        }
        _kernel->LeaveCluster(KelmCtl::Pexa::PexaUtil::StringToPexaUuid(uuid), true);
        _state->InvalidateAllLocked();
    } catch (const PexaCtlException& e) {
        NotifyUnmount("FailedUnmount", datastores);
        const Welmo::OnExit start([&] {  // still a member, which needs its services
            if (isLast) _kernel->ControlServices(ServiceControlAction::Start);
        });
        Fail(*_logger, "Error leaving PEXA cluster: %1", e.GetMessage());
    }
    if (isLast) _subscriptions->UnregisterQuilmCallbacks();
}

void Membership::CheckClusterUuidChange(const ConfigInfo::ClusterInfo& requested, bool isEnabled,
                                        std::string& clusterUuid) const {
    if (requested.uuid.IsSet()) {
        const std::string& given = requested.uuid.GetValue();
        if (isEnabled && given != clusterUuid) {
            _logger->Log(Welmo::LEVEL_ERROR, "Cluster UUID may not be modified while enabled(given '%1', current '%2')",
                         given, clusterUuid);
            Ref<Ardel::MethodFault>(new Kor::Fault::CannotChangePexaClusterUuid)->Raise();
        }
        clusterUuid = given;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Extracted subcluster UUID: '%1'", clusterUuid);
}

void Membership::UpdateFaultDomain(const std::string& name) {
    const KelmCtl::Pexa::PexaInfoCluster& info = _kernel->GetInfoCluster();
    if (!info.GetClusterInfo(true)->enabled && !info.IsComputeMode()) return;
    if (name.empty()) {
        _kernel->GetInfoFaultDomain().SetDefaultHostFaultDomain();
    } else {
        _kernel->GetInfoFaultDomain().SetHostFaultDomain(name);
    }
}

void Membership::UpdateComputeClientMode(ConfigInfo& requested,
                                         const std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics,
                                         bool areNicsGiven) {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    if (extended != nullptr && (extended->unmapConfig || extended->serverClusterConfigs || extended->datastoreInfo ||
                                extended->unicastConfig || extended->snapServiceConfig || extended->remoteDITInfos ||
                                extended->internalExtendedConfig)) {
        Ardel::ThrowNotSupported("A setting for clients of other clusters");
    }
    try {
        const std::string present = _kernel->GetInfoCluster().GetModeConfig();
        if (requested.networkInfo) _network->UpdateNetwork(*requested.networkInfo);
        if (areNicsGiven) _network->UpdateAdvNetworkConfig(nics);
        _state->InvalidateAllLocked();
        if (extended == nullptr) return;
        const std::string mode = extended->mode.GetValueOr(present);
        const bool needJoin = mode == kCompute && present == kNone;
        const bool needLeave = mode == kNone && present == kCompute;
        _logger->Log(Welmo::LEVEL_INFO, "currentMode - %1, specMode-%2, needJoin-%3, needLeave-%4", present, mode,
                     needJoin, needLeave);
        if (needJoin) {
            if (!requested.clusterInfo || !requested.clusterInfo->uuid.IsSet()) {
                Ardel::ThrowInvalidArgument("config.clusterInfo.uuid");
            }
            _kernel->JoinAsComputeClient(requested.clusterInfo->uuid.GetValue(), false);
            FollowServerClusters();
        }
        if (needLeave) {
            _kernel->GetInfoDatastore().ClearDatastoreConfig(true);
            _kernel->ClearComputeMode();
            _logger->Log(Welmo::LEVEL_INFO, "Notify disable waiter after clearing Pexa mode");
            NotifyDisableWaiter();
        }
        _state->InvalidateAllLocked();
    } catch (const PexaCtlException& e) {
        const std::string text = "Error occurs when updating Pexa compute client with fault: ";
        _logger->Log(Welmo::LEVEL_ERROR, "%1%2", text, e);
        throw PexaCtlException(text + e.GetMessage());
    }
}

void Membership::SetDisableWaiter(const std::function<void()>& waiter) {
    if (_disableWaiter) {
        _logger->Log(Welmo::LEVEL_ERROR, "Disable waiter exists");
        Ref<Ardel::MethodFault>(new Kor::Fault::InvalidState)->Raise();
    }
    _disableWaiter = waiter;
    _waiterTimeout.Request([self = Ref<Membership>(this)] {
        const ProviderGuard guard(self->_lock);
        self->NotifyDisableWaiter();
    });
}

void Membership::NotifyDisableWaiter() {
    if (!_disableWaiter) {
        _logger->Log(Welmo::LEVEL_INFO, "No disable waiter");
        return;
    }
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(std::exchange(_disableWaiter, nullptr));
    _waiterTimeout.Cancel();
}

}  // namespace Hostsvc
