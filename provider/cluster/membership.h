#pragma once

#include <functional>
#include <optional>

#include "provider/cluster/subscriptions.h"

namespace Hostsvc {

/// Lets this host join and leave clusters.
class Membership : public Component {
public:
    Membership(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
               const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
               const Welmo::Ref<DirectorySubscriptions>& subscriptions, const Welmo::Ref<Announcements>& announcements,
               const std::function<void()>& restoreDecommissionState, const std::function<void()>& startResyncMonitor,
               const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _subscriptions(subscriptions),
          _announcements(announcements),
          _restoreDecommissionState(restoreDecommissionState),
          _startResyncMonitor(startResyncMonitor),
          _logger(logger) {}

    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override { _startRetry.Stop(); }

    /// Joins the cluster with this uuid. An empty `clusterUuid` creates a new cluster. Throws SystemError if the kernel
    /// refuses to join, or if a later step fails. In the second case the host is a member of the cluster, and the
    /// provider's next refresh repeats the missing steps.
    ///
    /// After the host has joined, also calls FollowClusters() and starts the resynchronization monitor. If one of them
    /// fails, only logs this, because the next refresh repeats them.
    void JoinCluster(const std::string& clusterUuid, bool isKrenn, int32_t nodeType,
                     const std::string& preferredFaultDomain, int32_t personality) REQUIRES(theProviderLock);
    /// Leaves the cluster with this uuid. An empty `clusterUuid` means the host's first cluster. Does nothing if the
    /// host isn't in that cluster. Throws SystemError if the kernel refuses, and passes on the exceptions of the host
    /// agent. Releases the provider lock for a while if this is the host's only cluster, because the daemon's services
    /// must stop first.
    void LeaveCluster(const std::string& clusterUuid) REQUIRES(theProviderLock);
    /// Changes the fault domain of this host. An empty `name` means the default fault domain. Does nothing if the host
    /// neither belongs to a cluster nor uses one.
    void UpdateFaultDomain(const std::string& name) REQUIRES(theProviderLock);
    /// Subscribes to events about the clusters that this host belongs to or uses, and about their datastores.
    void FollowClusters();

private:
    using MoRefs = Ardel::DataArray<Ardel::MoRef>;

    bool IsMember() const;
    /// Lets the host leave the cluster. Returns an empty optional on success, otherwise the reason for the failure.
    /// `isLast` means that this is the host's only cluster.
    std::optional<std::string> Leave(const std::string& uuid, bool isLast, const Welmo::Ref<MoRefs>& datastores)
        REQUIRES(theProviderLock);
    /// Notifies the host agent that the datastores will be unmounted ("PreUnmount"), or that this has failed
    /// ("FailedUnmount").
    void NotifyUnmount(const char* event, const Welmo::Ref<MoRefs>& datastores);
    /// Starts the daemon's services if this host is in a cluster and no LeaveCluster() call is in progress. Tries again
    /// after 30 s if the kernel refuses. Releases the provider lock while the services start.
    void StartServices() REQUIRES(theProviderLock);
    /// Starts or stops the daemon's services. Releases the provider lock meanwhile, because the services can call the
    /// provider.
    void ControlServices(HostCtl::Pexa::ServiceControlAction action) REQUIRES(theProviderLock);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DirectorySubscriptions> _subscriptions;
    const Welmo::Ref<Announcements> _announcements;
    const std::function<void()> _restoreDecommissionState;
    const std::function<void()> _startResyncMonitor;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _startRetry{30s};
    /// Number of LeaveCluster() calls that are removing this host from a cluster.
    int _leavingCount GUARDED_BY(theProviderLock) = 0;
};

}  // namespace Hostsvc
