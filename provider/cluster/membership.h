// Joining and leaving clusters, and using one without being a node.
#pragma once

#include <functional>
#include <memory>

#include "provider/cluster/network.h"
#include "provider/cluster/personality.h"
#include "provider/cluster/subscriptions.h"

namespace Hostsvc {

/// Callers hold the provider lock. What the kernel refuses is thrown as SystemError.
class Membership : public Component {
public:
    Membership(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
               const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
               const Welmo::Ref<DirectorySubscriptions>& subscriptions, const Welmo::Ref<Network>& network,
               const std::function<void()>& restoreDecommissionState, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _subscriptions(subscriptions),
          _network(network),
          _restoreDecommissionState(restoreDecommissionState),
          _logger(logger) {}

    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override { _waiterTimeout.Stop(); }

    /// An empty uuid makes a new cluster. A failure after the kernel has joined leaves a member that follows its
    /// cluster: the fault stands, and the provider's next refresh does the rest.
    void JoinCluster(const std::string& clusterUuid, bool isKrenn, int32_t nodeType,
                     const std::string& preferredFaultDomain, int32_t personality) REQUIRES(theProviderLock);
    /// An empty uuid means the first cluster; one that the host isn't in changes nothing. Gives the provider lock back
    /// while the daemon's services stop.
    void LeaveCluster(const std::string& clusterUuid) REQUIRES(theProviderLock);
    /// Throws CannotChangePexaClusterUuid for another uuid on an enabled host; else takes the requested one over.
    void CheckClusterUuidChange(const Kor::Pexa::Host::ConfigInfo::ClusterInfo& requested, bool isEnabled,
                                std::string& clusterUuid) const;
    void UpdateFaultDomain(const std::string& name) REQUIRES(theProviderLock);
    /// The part of a configuration update that concerns clients of other clusters.
    void UpdateComputeClientMode(Kor::Pexa::Host::ConfigInfo& requested,
                                 const std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics, bool areNicsGiven)
        REQUIRES(theProviderLock);

    /// Runs once: when the host has left client mode, or after 180 s. Throws InvalidState while another one waits.
    void SetDisableWaiter(const std::function<void()>& waiter) REQUIRES(theProviderLock);
    void NotifyDisableWaiter() REQUIRES(theProviderLock);

private:
    void FollowServerClusters();
    void NotifyUnmount(const char* event, const Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& datastores);
    void StopServices() REQUIRES(theProviderLock);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DirectorySubscriptions> _subscriptions;
    const Welmo::Ref<Network> _network;
    const std::function<void()> _restoreDecommissionState;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::function<void()> _disableWaiter GUARDED_BY(theProviderLock);
    DelayedWork _waiterTimeout{180};
};

}  // namespace Hostsvc
