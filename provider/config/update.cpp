#include "provider/config/update.h"

#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/task_end.h"
#include "provider/config/validate.h"
#include "provider/util/text.h"
#include "types/kor/pexa/cluster_settings.h"
#include "types/kor/pexa/lifecycle.h"

namespace Hostsvc {

using Ardel::MethodFault;
using Kor::Pexa::MODE_MODE_COMPUTE;
using Kor::Pexa::MODE_MODE_NONE;
using Kor::Pexa::MODE_MODE_STORAGE;
using Welmo::LEVEL_ERROR;
using Welmo::OnExit;
using Welmo::Ref;

namespace {

void NormalizeClusterUuids(Kor::Pexa::Host::ConfigInfo& config) {
    if (config.clusterInfo && config.clusterInfo->uuid.IsSet()) {
        config.clusterInfo->uuid = NormalizeUuid(config.clusterInfo->uuid.GetValue());
    }
    const auto* extended = dynamic_cast<Kor::Pexa::Host::ConfigInfoEx*>(&config);
    if (extended == nullptr || !extended->witnessHostConfig) return;
    for (auto* cluster : *extended->witnessHostConfig) cluster->subClusterUuid = NormalizeUuid(cluster->subClusterUuid);
}

}  // namespace

UpdateAction ChooseUpdateAction(const UpdateDecision& decision, const CurrentRole& present, bool hasWaited,
                                const Welmo::Service::Logger& logger) {
    const auto refuse = [&](const char* reason) {
        logger.Log(LEVEL_ERROR, reason);
        Ardel::ThrowInvalidArgument(reason);
    };
    const bool isClient = present.mode == MODE_MODE_COMPUTE;
    const bool hasMode = !present.mode.empty() && present.mode != MODE_MODE_NONE;
    const bool isEnabling = decision.needEnable && !present.isEnabled;
    const bool toBeClient = decision.toBeMode == MODE_MODE_COMPUTE;
    const bool changesServerCluster = isClient && toBeClient && decision.clusterUuidChanged;
    // If this is true, the update itself ends the host's current mode, instead of waiting until the mode has ended.
    const bool endsMode = decision.needSetMode && present.mode == MODE_MODE_STORAGE;
    // A client normally isn't a member of a cluster, but a script can make it one. Such a host must leave client mode
    // before it can leave its cluster.
    if (isClient && decision.needLeave) refuse("Cannot disable Pexa on host when Pexa client is enabled");
    // A request that names client mode is meant for a client, even if it also sets `enabled`.
    if (isClient && toBeClient && !changesServerCluster) return UpdateAction::UpdateClient;
    if (!hasWaited && hasMode && !endsMode && (isEnabling || changesServerCluster))
        return UpdateAction::WaitForModeToEnd;
    if (decision.needEnable && isClient) refuse("Cannot enable Pexa on host when Pexa client is enabled");
    if (toBeClient && present.isEnabled) refuse("Cannot enable Pexa client on host when Pexa is enabled");
    if (changesServerCluster && !present.clusterUuid.empty()) {
        logger.Log(LEVEL_ERROR,
                   "This host is a client of cluster %1, and must leave client mode before it can use another cluster",
                   present.clusterUuid);
        Ardel::ThrowFaultWithMsg<Kor::Fault::CannotChangePexaClusterUuid>(
            "This host is a client of cluster " + present.clusterUuid + ". Set its mode to " + MODE_MODE_NONE +
            " before it becomes a client of another cluster.");
    }
    return toBeClient || isClient ? UpdateAction::UpdateClient : UpdateAction::UpdateHost;
}

void ConfigUpdate::Update(const Request& request) {
    NormalizeClusterUuids(*request.config);
    Run(request, false);
}

void ConfigUpdate::Run(const Request& request, bool hasWaited) {
    Ref<MethodFault> fault = Ardel::MakeSystemError("The update was interrupted");
    OnExit end([&] {
        _datastoreRefresh->RefreshPexaDatastore();
        Pexa::PyPexaMOProviderUtil::EndTask(*_logger, request.task.Get(), nullptr, fault.Get());
    });
    try {
        if (!Apply(request, hasWaited)) end.Dismiss();
        fault = nullptr;
    } catch (const MethodFault::Exception& e) {
        _logger->Log(LEVEL_ERROR, "Error occurs when updating PEXA with method fault: %1", e);
        fault = e.GetFault();
    } catch (const std::exception& e) {
        _logger->Log(LEVEL_ERROR, "Error occurs when updating PEXA with fault: %1", e);
        fault = Ardel::MakeSystemError(e.what());
    }
}

bool ConfigUpdate::Apply(const Request& request, bool hasWaited) {
    const Welmo::System::ScopedLock updateGuard(_updateLock);
    const ProviderGuard guard(_lock);
    if (_isStopped) throw Welmo::InvalidStateException("The management daemon is shutting down");
    const CurrentRole present = ReadCurrentRole();
    std::vector<ClusterTarget> targets;
    const UpdateDecision decision = DetermineNodePersonalityChange(*request.config, present, targets);
    ValidateConfigInfo(*request.config, present, targets, decision, *_kernel, *_logger);

    const UpdateAction action = ChooseUpdateAction(decision, present, hasWaited, *_logger);
    if (action == UpdateAction::WaitForModeToEnd) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Set disable waiter, currentlyEnabled:%1, needEnablePexa:%2, currentPexaMode:%3, needSetMode:%4",
                     present.isEnabled, decision.needEnable, present.mode, decision.needSetMode);
        _client->SetDisableWaiter([self = Ref<ConfigUpdate>(this), request] { self->Run(request, true); });
        return false;
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "currentPexaMode:%1, needSetMode:%2", present.mode, decision.needSetMode);

    _datastoreRefresh->SetDisabling(decision.needLeave);
    const OnExit announce([&]() NO_THREAD_SAFETY_ANALYSIS {
        _datastoreRefresh->SetDisabling(false);
        _state->InvalidateAllLocked();
        if (decision.needNotify) _announcements->NotifyHostConfigUpdate();
    });
    if (present.mode != MODE_MODE_COMPUTE) _client->CompleteLeaving();
    if (action == UpdateAction::UpdateClient) {
        _client->UpdateComputeClientMode(*request.config, request.nics);
        if (request.config->faultDomainInfo) {
            _membership->UpdateFaultDomain(request.config->faultDomainInfo->name);
        }
    } else {
        _host->Update({*request.config, request.nics, present, decision, targets});
        if (decision.needSetMode && decision.toBeMode == MODE_MODE_NONE) _client->NotifyDisableWaiter();
    }
    return true;
}

CurrentRole ConfigUpdate::ReadCurrentRole() const {
    const KelmCtl::Pexa::PexaInfoCluster& cluster = _kernel->GetInfoCluster();
    CurrentRole present{.isEnabled = cluster.GetClusterInfo(true)->enabled,
                        .nodeType = DATA_NODE,
                        .personality = KelmCtl::Pexa::PexaUtil::GetPexaPersonality(),
                        .mode = cluster.GetModeConfig(),
                        .clusterUuid = cluster.GetFirstClusterUuid()};
    if (present.isEnabled) {
        present.nodeType = static_cast<int32_t>(_kernel->GetNodeType());
        present.clusters = cluster.GetPexaClusterUuidList();
    }
    return present;
}

}  // namespace Hostsvc
