// The features of the storage product that a host can be set to.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/host_state/host_state.h"
#include "types/kor/pexa/cluster_configuration.h"
#include "types/kor/pexa/cluster_settings.h"

namespace Hostsvc {

/// The states of capacity reservations as the kernel counts them. An unknown text is logged, and counts as "Reported";
/// an unknown number throws InvalidArgument.
uint32_t CapacityReservationStateToCode(const std::string& state, const Welmo::Service::Logger& logger);
const char* CapacityReservationCodeToState(uint32_t code);
/// Whether space that is freed goes back; in a Krenn cluster it always does.
bool IsUnmapOn(const KelmCtl::Pexa::PexaInfo& kernel);

/// Each sets one of them. Throws SystemError for what the kernel refuses; what was set before stays.
class FeatureSettings : public Component {
public:
    FeatureSettings(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                    const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _state(state), _logger(logger) {}

    void UpdateDataEfficiencyConfig(bool dedup, bool compression);
    /// The same for a host of either architecture. False: this concerns a Krenn cluster that the host isn't in yet, and
    /// nothing was set. Ask again once it is.
    [[nodiscard]] bool UpdateDataEfficiencyConfigEx(const Kor::Pexa::DataEfficiencyConfig& config)
        REQUIRES(theProviderLock);
    void UpdateResyncIopsLimitConfig(int iops);
    /// What is unset, or null, stays.
    void UpdateExtendedConfig(const Kor::Pexa::PexaExtendedConfig* config,
                              const Kor::Pexa::PexaInternalExtendedConfig* internalConfig);
    /// Only these profiles are in use afterwards. Throws InvalidArgument for a token that can't be one, and has then
    /// changed nothing.
    void UpdateMetricsConfig(Kor::Pexa::MetricsConfig& config);
    void UpdateUnmapConfig(const Kor::Pexa::PexaUnmapConfig& config);
    void UpdateRdmaConfig(bool isEnabled);
    void UpdateSnapServiceConfig(bool isEnabled);
    /// Not on a witness, which has no such network.
    void UpdateDeconvergedNetConfig(bool isEnabled);

private:
    bool IsKrennDataEfficiencyConfig(const Kor::Pexa::DataEfficiencyConfig& config) const REQUIRES(theProviderLock);
    bool UpdateKrennDedup(const Kor::Pexa::DataEfficiencyConfig& config) const;
    void SetExtendedConfig(const Kor::Pexa::PexaExtendedConfig& config) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
