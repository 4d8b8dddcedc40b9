#pragma once

#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "provider/agent_connection/notifications.h"
#include "provider/host_state/cluster_status.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

/// Sends this host's configuration and cluster membership to the host agent. Except for PostConfigPropertyUpdate(), the
/// functions only queue a notification, and can be called while holding any lock. The values are read when the
/// notification is sent.
class Announcements : public Component {
public:
    Announcements(const Welmo::Ref<Welmo::System::LockableObject>& providerLock, const Welmo::Ref<HostState>& state,
                  const Welmo::Ref<ClusterQueries>& cluster, const std::function<void()>& uponMembershipChange,
                  const Welmo::Ref<NotificationList>& notices, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _state(state),
          _cluster(cluster),
          _uponMembershipChange(uponMembershipChange),
          _notices(notices),
          _logger(logger) {}

    void RefreshLocked() override {
        NotifyHostConfigUpdate();
        PostNodeUpdate(KELM_OK);
    }

    /// Sets the host agent's property `key` to the current configuration. Clients that watch the property "config" of
    /// the object "pexaSystem" are notified, too, unless `key` is "syncConfig".
    void NotifyConfigUpdate(const std::string& key);
    /// Sets the host agent's property "config" to the current configuration before it returns. If that fails, queues a
    /// notification like NotifyConfigUpdate("config"). Don't hold a lock during this call.
    void PostConfigPropertyUpdate();
    void NotifyHostConfigUpdate() { NotifyConfigUpdate("config.pexaHostConfig"); }

    // These functions handle the directory's events about the cluster's members. If an event's `status` means that
    // something may have changed, the host agent gets the current list of members.
    void PostMembershipUpdate(KELM_ReturnStatus status);
    void PostNodeUpdate(KELM_ReturnStatus status);
    void PostHostnameUpdate(KELM_ReturnStatus status);

private:
    void PushConfig(const std::string& key);
    void QueueRuntimeInfo();

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<ClusterQueries> _cluster;
    const std::function<void()> _uponMembershipChange;
    const Welmo::Ref<NotificationList> _notices;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    /// Held while the configuration is read and sent, so that the newest one reaches the agent last.
    Welmo::System::MutexValue _sendLock;
};

}  // namespace Hostsvc
