// Tells the host agent what this host's configuration and place in the cluster are now.
#pragma once

#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "provider/agent_connection/notifications.h"
#include "provider/host_state/cluster_status.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

/// Everything here only queues: the values are read when their turn comes. May be called under any lock.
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

    /// The configuration under this key. Who follows the property "config" of "pexaSystem" hears of it too, except for
    /// the key "syncConfig".
    void NotifyConfigUpdate(const std::string& key);
    /// The same under "config", before this returns; if that fails, soon. Hold no lock.
    void PostConfigPropertyUpdate();
    void NotifyHostConfigUpdate() { NotifyConfigUpdate("config.pexaHostConfig"); }

    // Events of the cluster, with the status that came with them. The agent gets the runtime information when the
    // status says that there is something new.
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
    Welmo::System::MutexValue _turn;  // from reading the configuration to the agent's answer, so that the newest stays
};

}  // namespace Hostsvc
