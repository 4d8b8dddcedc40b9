// Changes this host's storage configuration: its part in a cluster, and every setting.
#pragma once

#include "platform/base_types/tasks.h"
#include "provider/config/client_mode.h"
#include "provider/config/update_host.h"
#include "provider/host_state/announcements.h"

namespace Hostsvc {

/// How an update goes on once it is known what it changes.
enum class UpdateCourse {
    AwaitModeEnd,  // the host has to leave its present mode first
    UpdateClient,  // of another cluster
    UpdateHost,
};
/// With isLast nothing is waited for any more. Throws a fault for a change that the mode forbids. Has no side effects
/// beyond log lines.
UpdateCourse ChooseUpdateCourse(const UpdateDecision& decision, const PresentRole& present, bool isLast,
                                const Welmo::Service::Logger& logger);

/// What an update changed before it failed stays changed, and the same update again does the rest.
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

    /// An update that waits for a mode to end then fails.
    void Stop() override { _isStopped = true; }

    /// One update at a time. Ends the task, with the reason when it fails: now, or when the host has left the mode that
    /// is in the way. Before that the host agent has looked at the datastores again. Throws nothing. Hold no lock.
    void Update(const Request& request);

private:
    void Run(const Request& request, bool isLast);
    /// False: it waits.
    bool Apply(const Request& request, bool isLast);
    PresentRole ReadPresentRole() const;

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<Membership> _membership;
    const Welmo::Ref<ClientMode> _client;
    const Welmo::Ref<HostUpdate> _host;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _turn;  // held by an update; comes before the provider lock
    std::atomic<bool> _isStopped{false};
};

}  // namespace Hostsvc
