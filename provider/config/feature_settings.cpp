#include "provider/config/feature_settings.h"

#include <algorithm>
#include <array>

#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/switches.h"
#include "provider/config/dedup_change.h"
#include "provider/config/kernel_change.h"
#include "provider/util/text.h"

namespace Hostsvc {

using HostCtl::Pexa::PexaMetricsConfig;
using KelmCtl::Pexa::PexaInfoDataEfficiency;
using Kor::Pexa::DataEfficiencyConfigEx;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

constexpr const char* kDataEfficiencyFailure = "Error updating PEXA data efficiency config with host exception: %1";

const std::array kReservationStates = {Kor::Pexa::CAPACITYRESERVATIONSTATE_REPORTED,
                                       Kor::Pexa::CAPACITYRESERVATIONSTATE_ENFORCED,
                                       Kor::Pexa::CAPACITYRESERVATIONSTATE_DISABLED};

void SetDataEfficiencyMode(const KelmCtl::Pexa::PexaInfo& kernel, bool dedup, bool compression) {
    using namespace KelmCtl::Pexa;
    const bool isCompressionOnly = !dedup && compression && PexaUtil::IsCompressionOnlyEnabled();
    kernel.SetDataEfficiencyMode(dedup               ? EFFICIENCY_DEDUP
                                 : isCompressionOnly ? EFFICIENCY_COMPRESSION
                                                     : EFFICIENCY_OFF);
}

}  // namespace

uint32_t CapacityReservationStateToCode(const std::string& state, const Welmo::Service::Logger& logger) {
    const auto found = std::ranges::find(kReservationStates, state);
    if (found != kReservationStates.end()) return static_cast<uint32_t>(found - kReservationStates.begin());
    logger.Log(Welmo::LEVEL_ERROR, "Unknown state %1", state);
    return 0;
}

const char* CapacityReservationCodeToState(uint32_t code) {
    if (code >= kReservationStates.size()) Ardel::ThrowInvalidArgument("state value");
    return kReservationStates[code];
}

bool IsUnmapOn(const KelmCtl::Pexa::PexaInfo& kernel) {
    return kernel.GetUnmap() || kernel.GetInfoCluster().IsPexaKrennEnabled(true);
}

void FeatureSettings::UpdateDataEfficiencyConfig(bool dedup, bool compression) {
    ChangeKernel(*_logger, kDataEfficiencyFailure, [&] { SetDataEfficiencyMode(*_kernel, dedup, compression); });
}

bool FeatureSettings::IsKrennDataEfficiencyConfig(const Kor::Pexa::DataEfficiencyConfig& config) const {
    if (_state->IsPexaEnabledCachedLocked()) return _kernel->GetInfoCluster().IsPexaKrennEnabled(true);
    const auto* extended = dynamic_cast<const DataEfficiencyConfigEx*>(&config);
    return extended != nullptr && (extended->dedupStoreUuid.IsSet() || extended->dedupPaused.IsSet());
}

bool FeatureSettings::UpdateDataEfficiencyConfigEx(const Kor::Pexa::DataEfficiencyConfig& config) {
    bool isApplied = true;
    ChangeKernel(*_logger, kDataEfficiencyFailure, [&]() NO_THREAD_SAFETY_ANALYSIS {
        if (IsKrennDataEfficiencyConfig(config)) {
            isApplied = UpdateKrennDedup(config);
        } else {
            SetDataEfficiencyMode(*_kernel, config.dedupEnabled, config.compressionEnabled.GetValueOr(false));
        }
    });
    return isApplied;
}

bool FeatureSettings::UpdateKrennDedup(const Kor::Pexa::DataEfficiencyConfig& config) const {
    if (!KelmCtl::Pexa::PexaUtilDataEfficiency::IsPexa2GlobalDedupVornelEnabled()) return true;
    const KelmCtl::Pexa::PexaInfoCluster& cluster = _kernel->GetInfoCluster();
    if (!cluster.GetClusterInfo(false)->enabled || !cluster.IsPexaKrennEnabled(false)) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Pexa Krenn is not enabled, skip DataEfficiencyConfig");
        return false;
    }
    const auto* extended = dynamic_cast<const DataEfficiencyConfigEx*>(&config);
    if (extended == nullptr) {
        _logger->Log(Welmo::LEVEL_WARNING, "Received an unexpected DataEfficiencyConfig.");
        return true;
    }
    const PexaInfoDataEfficiency& dedup = _kernel->GetInfoDataEfficiency();
    const CurrentDedup present{.state = dedup.GetKrennGlobalDedupState(true),
                               .isEnabled = dedup.IsDedupEnabled(false),
                               .store = dedup.GetKrennDefaultDedupStoreUuid(true)};
    for (const DedupChange& change : DecideDedupChanges(*extended, present, *_logger)) {
        dedup.SetKrennDedupState(change.state, change.store);
    }
    return true;
}

void FeatureSettings::UpdateResyncIopsLimitConfig(int iops) {
    ChangeKernel(*_logger, "Error updating PEXA resync iops limit config with host exception: %1",
                 [&] { _kernel->SetResyncIopsLimit(iops); });
}

void FeatureSettings::UpdateUnmapConfig(const Kor::Pexa::PexaUnmapConfig& config) {
    ChangeKernel(*_logger, "Failed to update Pexa unmap config: %1", [&] {
        if (config.enable != IsUnmapOn(*_kernel)) _kernel->SetUnmap(config.enable);
    });
}

void FeatureSettings::UpdateRdmaConfig(bool isEnabled) {
    ChangeKernel(*_logger, "Failed to update PexaRdmaConfig: %1", [&] { _kernel->SetRdma(isEnabled); });
}

void FeatureSettings::UpdateSnapServiceConfig(bool isEnabled) {
    ChangeKernel(*_logger, "Failed to update snap service config: %1", [&] { _kernel->SetSnapService(isEnabled); });
}

void FeatureSettings::UpdateDeconvergedNetConfig(bool isEnabled) {
    ChangeKernel(*_logger, "Failed to update deconverged networking config: %1", [&] {
        if (_kernel->GetNodeType() != KelmCtl::Pexa::WITNESS) _kernel->SetDeconvergedNetwork(isEnabled);
    });
}

void FeatureSettings::SetExtendedConfig(const Kor::Pexa::PexaExtendedConfig& config) const {
    const KelmCtl::Pexa::PexaInfo& kernel = *_kernel;
    if (config.objectRepairTimer.IsSet()) kernel.SetRepairTimer(config.objectRepairTimer.GetValue());
    if (config.disableSiteReadLocality.IsSet()) {
        kernel.SetSiteReadLocality(!config.disableSiteReadLocality.GetValue());
    }
    if (config.enableCustomizedSwapObject.IsSet()) {
        kernel.SetCustomizedSwapObject(config.enableCustomizedSwapObject.GetValue());
    }
    if (config.largeScaleClusterSupport.IsSet() && !PexaUtil::IsZamu11OverrideEnabled()) {
        kernel.GetInfoCluster().SetLargeScaleClusterSupport(config.largeScaleClusterSupport.GetValue());
    }
    if (const auto& rebalance = config.proactiveRebalanceInfo) {
        if (rebalance->enabled.IsSet()) kernel.SetRebalanceEnabled(rebalance->enabled.GetValue());
        if (rebalance->threshold.IsSet()) kernel.SetRebalanceThreshold(rebalance->threshold.GetValue());
    }
    if (const auto& reservation = config.capacityReservationInfo) {
        const auto toCode = [&](const auto& state) {
            return CapacityReservationStateToCode(state.GetValue(), *_logger);
        };
        if (reservation->hostRebuildThreshold.IsSet()) {
            kernel.SetHostRebuildThreshold(toCode(reservation->hostRebuildThreshold));
        }
        if (reservation->pexaOpSpaceThreshold.IsSet()) {
            kernel.SetOpSpaceThreshold(toCode(reservation->pexaOpSpaceThreshold));
        }
    }
}

void FeatureSettings::UpdateExtendedConfig(const Kor::Pexa::PexaExtendedConfig* config,
                                           const Kor::Pexa::PexaInternalExtendedConfig* internalConfig) {
    ChangeKernel(*_logger, "Failed to update Pexa extended configs: %1", [&] {
        if (config != nullptr) SetExtendedConfig(*config);
        if (internalConfig != nullptr && internalConfig->saldMaxDiskVersion.IsSet()) {
            _kernel->SetVcMaxDiskVersion(static_cast<uint8_t>(internalConfig->saldMaxDiskVersion.GetValue()));
        }
    });
}

void FeatureSettings::UpdateMetricsConfig(Kor::Pexa::MetricsConfig& config) {
    constexpr size_t kMaxTokenLength = 30;
    std::vector<PexaMetricsConfig> wanted;
    for (const Kor::Pexa::MetricProfile* profile : *config.GetProfiles()) {
        if (profile->authToken.empty() || CountCharacters(profile->authToken) > kMaxTokenLength) {
            _logger->Log(Welmo::LEVEL_ERROR,
                         "Error validating authToken in metrics config: empty token detected or length exceeds "
                         "restriction of %1 characters",
                         kMaxTokenLength);
            Ardel::ThrowInvalidArgument("metricsConfig.profiles",
                                        "An authentication token must have 1 to 30 characters");
        }
        wanted.emplace_back(profile->authToken, "", 0);
    }
    ChangeKernel(*_logger, "Failed to update Pexa metrics config: %1", [&] {
        const std::vector<PexaMetricsConfig> present = _kernel->GetMetricsConfigs();
        const auto find = [](const std::vector<PexaMetricsConfig>& configs, const PexaMetricsConfig& config) {
            return std::ranges::find(configs, config.GetInstanceId(), &PexaMetricsConfig::GetInstanceId);
        };
        for (const PexaMetricsConfig& added : wanted) {
            if (find(present, added) == present.end()) _kernel->SetMetricsConfig(added);
        }
        for (const PexaMetricsConfig& known : present) {
            const std::string& id = known.GetInstanceId();
            const auto next = find(wanted, known);
            if (next == wanted.end()) {
                _logger->Log(Welmo::LEVEL_VERBOSE, "Deleting in-use metrics config %1", id);
                _kernel->DeleteMetricsConfig(id);
            } else if (*next == known) {
                _logger->Log(Welmo::LEVEL_VERBOSE, "Skip updating in-use metrics config %1", id);
            } else {
                _logger->Log(Welmo::LEVEL_VERBOSE, "Updating in-use metrics config %1", id);
                _kernel->SetMetricsConfig(*next);
            }
        }
    });
}

}  // namespace Hostsvc
