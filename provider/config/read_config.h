// This host's configuration, read back in the form in which it is updated.
#pragma once

#include <functional>

#include "provider/config/settings.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

class ConfigReader : public Component {
public:
    /// The components that know a part each.
    struct Parts {
        Welmo::Ref<HostState> state;
        Settings settings;
        std::function<Welmo::Ref<Kor::Pexa::Host::EncryptionInfo>()> readEncryption;
    };

    ConfigReader(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                 const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend,
                 const Parts& parts, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _backend(backend), _parts(parts), _logger(logger) {}

    // Hold no lock. What the kernel refuses to tell is thrown as PexaCtlException.

    /// The configuration, as an object of the caller's. With refresh, disks and caches are read anew. The extended form
    /// has all settings too, keys among them.
    void GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh, bool extended);
    /// How much the resynchronisation does at present, not its limit. Stays as it was where there is no limit.
    void GetResyncIops(Welmo::Ref<Kor::Pexa::ResyncIopsInfo>& info) const;
    /// With the tokens, which are secret.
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
