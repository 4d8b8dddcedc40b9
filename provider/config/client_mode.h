// This host as a client, which uses another cluster's storage without having any itself.
#pragma once

#include <functional>

#include "provider/cluster/membership.h"
#include "provider/cluster/network.h"
#include "provider/config/settings.h"
#include "provider/objects/read_locality.h"

namespace Hostsvc {

class ClientMode : public Component {
public:
    ClientMode(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
               const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Membership>& membership,
               const Welmo::Ref<Network>& network, const Welmo::Ref<ReadLocality>& readLocality,
               const Settings& settings, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _membership(membership),
          _network(network),
          _readLocality(readLocality),
          _settings(settings),
          _logger(logger) {}

    /// Whoever still waits is called now, and lets nobody wait any more.
    void Stop() override;

    /// A configuration update that makes the host a client, changes its settings as one, or ends that. Throws
    /// PexaCtlException, and SystemError for a setting that the kernel refuses.
    void UpdateComputeClientMode(const Kor::Pexa::Host::ConfigInfo& requested, const NicConfigs& nics)
        REQUIRES(theProviderLock);

    /// Runs once: when the host has left client mode, or after 180 s. Throws InvalidState while another one waits.
    void SetDisableWaiter(const std::function<void()>& waiter) REQUIRES(theProviderLock);
    void NotifyDisableWaiter() REQUIRES(theProviderLock);

private:
    void Update(const Kor::Pexa::Host::ConfigInfo& requested, const NicConfigs& nics) REQUIRES(theProviderLock);
    void Join(const Kor::Pexa::Host::ConfigInfo& requested) const;
    void Leave() REQUIRES(theProviderLock);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Membership> _membership;
    const Welmo::Ref<Network> _network;
    const Welmo::Ref<ReadLocality> _readLocality;
    const Settings _settings;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::function<void()> _disableWaiter GUARDED_BY(theProviderLock);
    DelayedWork _waiterTimeout{180s};
};

}  // namespace Hostsvc
