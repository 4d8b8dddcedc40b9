// Joining and leaving clusters.
#pragma once

#include <functional>
#include <optional>

#include "provider/cluster/subscriptions.h"

namespace Hostsvc {

/// Callers hold the provider lock. What the kernel refuses is thrown as SystemError.
class Membership : public Component {
public:
    Membership(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
               const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
               const Welmo::Ref<DirectorySubscriptions>& subscriptions, const Welmo::Ref<Announcements>& announcements,
               const std::function<void()>& restoreDecommissionState, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _subscriptions(subscriptions),
          _announcements(announcements),
          _restoreDecommissionState(restoreDecommissionState),
          _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock);
    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override { _startAgain.Stop(); }

    /// An empty uuid makes a new cluster. A failure after the kernel has joined leaves a member that follows its
    /// cluster: the fault stands, and the provider's next refresh does the rest.
    void JoinCluster(const std::string& clusterUuid, bool isKrenn, int32_t nodeType,
                     const std::string& preferredFaultDomain, int32_t personality) REQUIRES(theProviderLock);
    /// An empty uuid means the first cluster; one that the host isn't in changes nothing. Gives the provider lock back
    /// while the daemon's services stop.
    void LeaveCluster(const std::string& clusterUuid) REQUIRES(theProviderLock);
    void UpdateFaultDomain(const std::string& name) REQUIRES(theProviderLock);
    /// Learns from the directory of the clusters that this host is in or uses, and of their datastores.
    void FollowServerClusters();

private:
    using MoRefs = Ardel::DataArray<Ardel::MoRef>;

    bool IsMember() const;
    /// The reason why this host is still in the cluster; null when it has left.
    std::optional<std::string> Leave(const std::string& uuid, bool isLast, const Welmo::Ref<MoRefs>& datastores)
        REQUIRES(theProviderLock);
    void NotifyUnmount(const char* event, const Welmo::Ref<MoRefs>& datastores);
    /// The daemon's own, while this host is a member that nobody takes out of its cluster. Again later when the kernel
    /// refuses.
    void StartServices() REQUIRES(theProviderLock);
    void StopServices() REQUIRES(theProviderLock);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DirectorySubscriptions> _subscriptions;
    const Welmo::Ref<Announcements> _announcements;
    const std::function<void()> _restoreDecommissionState;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _startAgain{30s};
    int _leaving GUARDED_BY(theProviderLock) = 0;  // operations that take this host out of a cluster
};

}  // namespace Hostsvc
