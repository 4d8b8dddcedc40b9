// Updates this host's configuration: its mode, its membership in clusters, and all settings.
#pragma once

#include "platform/base_types/tasks.h"
#include "provider/config/client_mode.h"
#include "provider/config/update_host.h"
#include "provider/host_state/announcements.h"

namespace Hostsvc {

/// What to do with an update.
enum class UpdateAction {
    WaitForModeToEnd,  // continue after the host has left its current mode
    UpdateClient,      // the host is a client of another cluster, or becomes one
    UpdateHost,
};
/// Decides what to do with an update. `hasWaited` is true if the update has already waited for the host to leave its
/// mode; an update waits only once. Throws a fault if the host's mode or cluster membership forbids the change. Has no
/// side effects except log messages.
UpdateAction ChooseUpdateAction(const UpdateDecision& decision, const CurrentRole& present, bool hasWaited,
                                const Welmo::Service::Logger& logger);

/// Runs configuration updates. If an update fails, the changes made before the failure are kept. To make the remaining
/// changes, repeat the update.
class ConfigUpdate : public Component {
public:
    struct Request {
        Welmo::Ref<Kor::Pexa::Host::ConfigInfo> config;
        NicConfigs nics;
        Welmo::Ref<Kor::Task> task;
    };

    ConfigUpdate(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                 const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                 const Welmo::Ref<DatastoreRefresh>& datastoreRefresh, const Welmo::Ref<Announcements>& announcements,
                 const Welmo::Ref<Membership>& membership, const Welmo::Ref<ClientMode>& client,
                 const Welmo::Ref<HostUpdate>& host, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _datastoreRefresh(datastoreRefresh),
          _announcements(announcements),
          _membership(membership),
          _client(client),
          _host(host),
          _logger(logger) {}

    /// Makes all further updates fail, because the daemon is shutting down. This includes an update that is still
    /// waiting for the host to leave its current mode.
    void Stop() override { _isStopped = true; }

    /// Runs an update and ends its task. If the update fails, the task fails with the reason. If the host must leave
    /// its current mode first, this method returns early, and the update continues on another thread. Before the task
    /// ends, the host agent refreshes its datastores. Only one update runs at a time. Throws no exceptions. Don't hold
    /// a lock during this call.
    void Update(const Request& request);

private:
    void Run(const Request& request, bool hasWaited);
    /// Returns false if the update has to wait until the host has left its mode.
    bool Apply(const Request& request, bool hasWaited);
    CurrentRole ReadCurrentRole() const;

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<Membership> _membership;
    const Welmo::Ref<ClientMode> _client;
    const Welmo::Ref<HostUpdate> _host;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _updateLock;  // held while an update runs; lock it before the provider lock
    std::atomic<bool> _isStopped{false};
};

}  // namespace Hostsvc
