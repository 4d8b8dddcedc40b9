// Manages client mode, in which the host has no storage of its own and uses the storage of another cluster.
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

    /// Runs the function that SetDisableWaiter() registered, if it is still waiting. Later calls to SetDisableWaiter()
    /// fail.
    void Stop() override;

    /// Applies a configuration update that puts the host into client mode, changes the settings of a client, or ends
    /// client mode. Throws PexaCtlException, or SystemError if the kernel refuses a setting.
    void UpdateComputeClientMode(const Kor::Pexa::Host::ConfigInfo& requested, const NicConfigs& nics)
        REQUIRES(theProviderLock);

    /// Deletes the settings that a client needed, if an earlier update has ended client mode but was interrupted before
    /// it had deleted all of them. Otherwise does nothing. If the host is in a cluster now, keeps the settings for
    /// other clusters. Call this before each update of a host that isn't a client. Throws an exception if some settings
    /// can't be deleted.
    void CompleteLeaving() REQUIRES(theProviderLock);

    /// Registers a function that runs once on the thread pool: when the host has finished leaving its current mode
    /// ("Mode_Storage" or "Mode_Compute"), or after 180 s. Throws InvalidState if another function is already waiting.
    void SetDisableWaiter(const std::function<void()>& waiter) REQUIRES(theProviderLock);
    /// Runs the function that SetDisableWaiter() registered, if there is one, on the thread pool. Call this when the
    /// host has finished leaving its mode.
    void NotifyDisableWaiter() REQUIRES(theProviderLock);

private:
    void Update(const Kor::Pexa::Host::ConfigInfo& requested, const NicConfigs& nics) REQUIRES(theProviderLock);
    void Join(const Kor::Pexa::Host::ConfigInfo& requested) const;
    void Leave() REQUIRES(theProviderLock);
    /// Deletes the settings that only a client needs, and then the record that the host is leaving client mode.
    void ForgetServerCluster() REQUIRES(theProviderLock);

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
