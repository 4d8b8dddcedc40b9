#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/host_state/host_state.h"
#include "types/kor/pexa/cluster_configuration.h"
#include "types/kor/pexa/cluster_settings.h"

namespace Hostsvc {

/// Converts the name of a capacity reservation state, as the API uses it, into the kernel's number. Logs an unknown
/// name, and returns the number of "Reported" for it.
uint32_t CapacityReservationStateToCode(const std::string& state, const Welmo::Service::Logger& logger);
/// Converts the kernel's number of a capacity reservation state into its name. Throws InvalidArgument if the number is
/// unknown.
const char* CapacityReservationCodeToState(uint32_t code);
/// Returns true if the datastore reclaims space that was freed inside virtual disks (unmap). With a storage pool
/// (Krenn), it always does.
bool IsUnmapOn(const KelmCtl::Pexa::PexaInfo& kernel);

/// Changes the settings of the product's storage features in the kernel. All methods throw SystemError if the kernel
/// refuses a change; the changes before it are kept.
class FeatureSettings : public Component {
public:
    FeatureSettings(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                    const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _state(state), _logger(logger) {}

    void UpdateDataEfficiencyConfig(bool dedup, bool compression);
    /// Changes deduplication and compression, on a host with disk groups or with a storage pool. Returns false and
    /// changes nothing if the settings are for a storage pool, but the host isn't in a cluster with storage pools yet.
    /// In that case, call the method again after the host has joined one.
    [[nodiscard]] bool UpdateDataEfficiencyConfigEx(const Kor::Pexa::DataEfficiencyConfig& config)
        REQUIRES(theProviderLock);
    void UpdateResyncIopsLimitConfig(int iops);
    /// Changes the settings that have a value, and leaves the others unchanged. Both pointers may be null.
    void UpdateExtendedConfig(const Kor::Pexa::PexaExtendedConfig* config,
                              const Kor::Pexa::PexaInternalExtendedConfig* internalConfig);
    /// Replaces all profiles for sending metrics with those in `config`. If an authentication token is empty or too
    /// long, throws InvalidArgument and changes nothing.
    void UpdateMetricsConfig(Kor::Pexa::MetricsConfig& config);
    void UpdateUnmapConfig(const Kor::Pexa::PexaUnmapConfig& config);
    void UpdateRdmaConfig(bool isEnabled);
    void UpdateSnapServiceConfig(bool isEnabled);
    /// Enables or disables the separate network for clients outside the cluster. Does nothing on a witness host, which
    /// has no such network.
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
