// Reads this host's configuration, in the form that a configuration update accepts.
#pragma once

#include <functional>

#include "provider/config/settings.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

class ConfigReader : public Component {
public:
    /// The components that provide parts of the configuration.
    struct Parts {
        Welmo::Ref<HostState> state;
        Settings settings;
        std::function<Welmo::Ref<Kor::Pexa::Host::EncryptionInfo>()> readEncryption;
    };

    ConfigReader(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                 const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend,
                 const Parts& parts, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _backend(backend), _parts(parts), _logger(logger) {}

    // These functions throw PexaCtlException if the kernel can't return a setting. GetConfig() also passes on the
    // exceptions of the host agent. Don't hold a lock when you call them.

    /// Sets `config` to a new copy of this host's configuration. If `refresh` is true, first drops all caches and reads
    /// the disks again. If `extended` is true, adds all settings, including the encryption keys.
    void GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh, bool extended);
    /// Sets `info` to the current speed of resynchronization, not to its limit. Leaves `info` unchanged if the kernel
    /// doesn't support a limit.
    void GetResyncIops(Welmo::Ref<Kor::Pexa::ResyncIopsInfo>& info) const;
    /// Returns the profiles for sending metrics, including their secret authentication tokens.
    void GetPexaMetricsConfig(Welmo::Ref<Kor::Pexa::MetricsConfig>& config) const;

private:
    using ConfigInfoEx = Kor::Pexa::Host::ConfigInfoEx;

    void FillSettings(ConfigInfoEx& config, bool isEnabled) const;
    void FillNetworkInfo(ConfigInfoEx& config) const;
    void FillDataEfficiencyInfo(ConfigInfoEx& config) const;
    void FillExtendedConfig(ConfigInfoEx& config) const;
    void FillWitnessHostConfig(ConfigInfoEx& config) const;

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Parts _parts;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
