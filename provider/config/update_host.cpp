#include "provider/config/update_host.h"

#include <tuple>

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"
#include "types/kor/pexa/cluster_configuration.h"

namespace Hostsvc {

using KelmCtl::Pexa::PexaInfoCluster;
using KelmCtl::Pexa::PexaUtilDataEfficiency;
using Kor::Pexa::MODE_MODE_STORAGE;
using Welmo::LEVEL_ERROR;
using Welmo::LEVEL_INFO;
using Welmo::LEVEL_VERBOSE;
using Welmo::LEVEL_WARNING;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

void HostUpdate::Update(const Request& request) {
    if (!request.decision.NeedsReload() || !request.present.isEnabled) return Apply(request);
    const auto hasLeft = [&] {
        try {
            return !_kernel->GetInfoCluster().GetClusterInfo(true)->enabled;
        } catch (const std::exception&) {
            return false;  // unknown, so report the original exception
        }
    };
    try {
        Apply(request);
    } catch (const std::exception& e) {
        if (!hasLeft()) throw;
        const auto* fault = dynamic_cast<const Ardel::MethodFault::Exception*>(&e);
        const std::string reason =
            fault != nullptr ? Welmo::Format("%1", Ardel::SkipUnsetFormatter(fault->GetFault())) : e.what();
        const std::string text = Welmo::Format(
            "The host left its cluster to change its architecture, but could not join again: %1. To finish the change, "
            "repeat the update and add enabled=True and clusterInfo.uuid=%2%3.",
            reason, request.present.clusterUuid,
            request.decision.toBeNodeType == METADATA_NODE ? ", and metadataMode=True" : "");
        _logger->Log(LEVEL_ERROR, "%1", text);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(text);
    }
}

void HostUpdate::Apply(const Request& request) {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&request.config);
    const UpdateDecision& decision = request.decision;
    _logger->Log(
        LEVEL_VERBOSE, "currentPersonality: %1, toBeNodePersonality: %2, needPersonalityChange: %3, toBePexaMode: %4,",
        request.present.personality, decision.toBeNodePersonality, decision.needPersonalityChange, decision.toBeMode);
    const bool changesStorageMode = ChangesStorageMode(request);
    _logger->Log(LEVEL_VERBOSE, "executeModuleReloadWorkflow: %1", decision.NeedsReload());
    // Change the mode first, so that the host stays in its clusters if the kernel refuses this.
    if (changesStorageMode) _kernel->SetMode(decision.toBeMode);
    std::vector<HostCtl::Pexa::PexaDatastore> unmounted;
    Welmo::OnExit restoreMode([&] {
        if (changesStorageMode) _kernel->SetMode(request.present.mode);
    });
    if (decision.needLeave || decision.NeedsReload()) unmounted = LeaveClusters(request);
    restoreMode.Dismiss();
    // A host that changes its architecture loses its old keys. It needs the new ones even if another setting is
    // refused, because disks that are added later wouldn't be encrypted without them.
    Welmo::OnExit encrypt([&]() NO_THREAD_SAFETY_ANALYSIS {
        if (!decision.NeedsReload() || !_kernel->GetInfoCluster().GetClusterInfo(true)->enabled) return;
        UpdateEncryption(request);
    });
    try {
        if (decision.IsLeaving() || decision.NeedsReload() || decision.needEnable) ForgetClusters(request);

        UpdateDataEfficiencyBeforeJoining(request);
        if (request.config.networkInfo) _network->UpdateNetwork(*request.config.networkInfo);
        if (request.nics) _network->UpdateAdvNetworkConfig(*request.nics);
        if (extended != nullptr) _settings.UpdateFeatures(*extended, false);
    } catch (const std::exception& e) {
        if (!decision.NeedsReload()) throw;
        _logger->Log(LEVEL_ERROR,
                     "A setting was refused, so the host joins its cluster again before the update fails: %1", e);
        // Repeat these two steps in case one of them has failed. The host must not join with some of its former keys.
        ForgetClusters(request);
        Welmo::System::RunGuarded("UpdateDataEfficiencyBeforeJoining",
                                  [&]() NO_THREAD_SAFETY_ANALYSIS { UpdateDataEfficiencyBeforeJoining(request); });
        JoinClusters(request);
        _settings.datastores->MountAgain(unmounted);
        throw;
    }

    if (decision.needEnable || decision.NeedsReload() || decision.witnessRefresh) JoinClusters(request);
    if (request.config.faultDomainInfo) _membership->UpdateFaultDomain(request.config.faultDomainInfo->name);
    if (extended == nullptr) return;
    if (extended->dataEfficiencyInfo) UpdateDataEfficiency(*extended);
    if (IsEnabledAfter(decision, request.present) && _kernel->GetNodeType() == DATA_NODE) UpdatePeers(*extended);
    // A host that leaves its clusters has just deleted these settings. Don't create them again, even if the request
    // still contains them.
    if (!decision.IsLeaving()) UpdateOtherClusters(*extended);
    if (extended->dataInTransitEncryptionInfo) UpdateTransitEncryption(request, *extended);
    // Change the encryption last, so that a failure doesn't prevent the other changes. For example, this step fails if
    // existing disk groups still need the old key servers, although the new keys are already in use.
    encrypt.Dismiss();
    UpdateEncryption(request);
}

bool HostUpdate::ChangesStorageMode(const Request& request) const {
    const std::string& mode = request.decision.toBeMode;
    if (!request.decision.needSetMode || (mode != MODE_MODE_STORAGE && request.present.mode != MODE_MODE_STORAGE)) {
        return false;
    }
    if (mode == MODE_MODE_STORAGE && request.present.personality != PERSONALITY_KRENN) {
        _logger->Log(LEVEL_ERROR, "Enabling Druma is not allowed without Pexa Krenn");
        Ardel::ThrowInvalidArgument("config.mode", "Storage mode requires a storage pool (pexaKrennEnabled)");
    }
    return true;
}

std::vector<HostCtl::Pexa::PexaDatastore> HostUpdate::LeaveClusters(const Request& request) {
    if (_conversions->HasCurrentTask()) {
        _logger->Log(LEVEL_INFO,
                     "It's an arbitrator host doing convertObjectsForEncryption. Need to cancel the task...");
        _conversions->AbortCurrentTask();
    }
    _datastoreRefresh->QueueLater();
    auto unmounted = _settings.datastores->UnmountAndLeave([&]() NO_THREAD_SAFETY_ANALYSIS {
        for (const ClusterTarget& target : request.targets) _membership->LeaveCluster(target.clusterUuid);
    });
    if (!request.decision.NeedsReload() || PexaUtil::GetPexaPersonality() == PERSONALITY_NONE) return unmounted;
    const char* text =
        "Pexa reconfiguration can not be completed. Please reboot the host and retry the reconfiguration.";
    _logger->Log(LEVEL_ERROR, text);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(text);
}

/// Deletes the data that belongs to the host's clusters, such as encryption keys. Does nothing while the host is still
/// in a cluster, because it needs its keys there. Before the host joins a cluster, this deletes what an earlier update
/// has left behind.
void HostUpdate::ForgetClusters(const Request& request) const {
    if (_kernel->GetInfoCluster().GetClusterInfo(true)->enabled) return;
    _objectProfiles->PexaObjProfCleanup();
    if (request.decision.needEnable && _kernel->GetInfoEncrypt().IsEncryptionEnabled()) {
        _logger->Log(LEVEL_WARNING, "Clear stale encryption state when joining cluster.");
    }
    _encryption->ForgetCluster(request.present.personality == PERSONALITY_KRENN);
    if (PexaUtilDataEfficiency::IsPexa2GlobalDedupVornelEnabled()) {
        _kernel->GetInfoDataEfficiency().SetKrennDedupStoreUuid("");
    }
    // Hosts that join a cluster or change their architecture still need their settings for other clusters.
    if (request.decision.IsLeaving()) _settings.ForgetOtherClusters(false);
}

void HostUpdate::JoinClusters(const Request& request) {
    const UpdateDecision& decision = request.decision;
    const PexaInfoCluster& cluster = _kernel->GetInfoCluster();
    const KelmCtl::Pexa::PexaInfoFaultDomain& faultDomains = _kernel->GetInfoFaultDomain();
    for (const auto& [uuid, preferred] : request.targets) {
        if (cluster.IsNodeInPexaCluster(uuid)) {
            if (decision.toBeNodeType != WITNESS || preferred.empty() ||
                preferred == faultDomains.GetWitnessPreferredFdName(uuid)) {
                _logger->Log(LEVEL_INFO, "cluster(%1) is already enabled, ignore the request.", uuid);
                continue;
            }
            _logger->Log(LEVEL_INFO, "Update cluster(%1) preferred faultdomain to %2", uuid, preferred);
            faultDomains.SetPreferredFaultDomain(preferred, uuid);
        } else if (decision.witnessRefresh && !decision.NeedsReload()) {
            _logger->Log(LEVEL_INFO, "Skip preferredFD setting of cluster %1", uuid);
        } else {
            _membership->JoinCluster(uuid, decision.toBeNodePersonality == PERSONALITY_KRENN, decision.toBeNodeType,
                                     preferred, decision.toBeNodePersonality);
        }
    }
    if (!decision.needEnable || _kernel->GetNodeType() != DATA_NODE) return;
    PEXAUUID leader;
    const PEXAUUID own = PexaUtil::StringToPexaUuid(cluster.GetFirstClusterUuid());
    _kernel->GetInfoDatastore().RefreshLocalDatastoreCapability(PexaUtil::IsLocalHostQuilmMaster(own, leader));
}

void HostUpdate::UpdateDataEfficiencyBeforeJoining(const Request& request) const {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&request.config);
    const bool isOutside = request.decision.NeedsReload() || !request.present.isEnabled;
    if (!isOutside || request.decision.toBeNodePersonality != PERSONALITY_KRENN) return;
    if (extended == nullptr || !extended->dataEfficiencyInfo) return;
    // This ignores settings for a storage pool. UpdateDataEfficiency() applies them after the host has joined.
    std::ignore = _settings.features->UpdateDataEfficiencyConfigEx(*extended->dataEfficiencyInfo);
}

void HostUpdate::UpdateDataEfficiency(const ConfigInfoEx& config) const {
    const Kor::Pexa::DataEfficiencyConfig& info = *config.dataEfficiencyInfo;
    if (!PexaUtilDataEfficiency::IsPexa2GlobalDedupVornelEnabled()) {
        _settings.features->UpdateDataEfficiencyConfig(info.dedupEnabled, info.compressionEnabled.GetValueOr(false));
    } else if (!_settings.features->UpdateDataEfficiencyConfigEx(info)) {
        _logger->Log(LEVEL_WARNING, "Skip the deduplication settings because the host is in no cluster");
    }
}

void HostUpdate::UpdatePeers(const ConfigInfoEx& config) const {
    _settings.UpdateServerClusters(config, false);
    if (config.clientUnicastConfig && PexaUtil::IsPexaWevraDITVornelEnabled()) {
        _settings.unicastPeers->UpdateClientClusterUnicastConfig(*config.clientUnicastConfig);
    }
}

void HostUpdate::UpdateOtherClusters(const ConfigInfoEx& config) const {
    _settings.UpdateRemoteTransitEncryption(config);
    if (!config.serverClusterConfigs || !PexaUtil::IsPexaDHCIUnmapVornelEnabled()) return;
    for (const auto* server : *config.serverClusterConfigs) {
        if (!server->unmapState.IsSet()) continue;
        _logger->Log(LEVEL_INFO, "Updating unmapState config for cluster %1, state %2", server->clusterUuid,
                     server->unmapState.GetValue());
        _kernel->GetInfoCluster().UpdateDHCIUnmapState(server->clusterUuid, server->unmapState.GetValue());
    }
}

void HostUpdate::UpdateEncryption(const Request& request) {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&request.config);
    if (extended == nullptr || !extended->encryptionInfo) return;
    _encryption->ReconfigureEncryption(IsEnabledAfter(request.decision, request.present),
                                       request.decision.toBeNodePersonality, *extended);
}

void HostUpdate::UpdateTransitEncryption(const Request& request, const ConfigInfoEx& config) const {
    const PexaInfoCluster& cluster = _kernel->GetInfoCluster();
    std::vector<ClusterTarget> targets = request.targets;
    if (targets.empty()) targets.emplace_back();
    for (const ClusterTarget& target : targets) {
        // The request has no uuid for a new cluster, because JoinCluster() generates it.
        const std::string uuid = target.clusterUuid.empty() ? cluster.GetFirstClusterUuid() : target.clusterUuid;
        if (uuid.empty()) {
            _logger->Log(LEVEL_WARNING, "Skip DIT config update when cluster uuid is empty");
        } else if (!cluster.IsNodeInPexaCluster(uuid)) {
            _logger->Log(LEVEL_WARNING, "Skip DIT config update when Pexa is not enabled or to be enabled.");
        } else {
            _logger->Log(LEVEL_INFO, "Update data-in-transit config for cluster %1", uuid);
            _settings.transitEncryption->UpdateDataInTransitEncryptionInfo(uuid, *config.dataInTransitEncryptionInfo);
        }
    }
}

}  // namespace Hostsvc
