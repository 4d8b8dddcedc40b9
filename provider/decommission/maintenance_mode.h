// Puts this host into maintenance mode and takes it out again, as tasks.
#pragma once

#include "provider/decommission/host_decommission.h"
#include "provider/decommission/phonehome.h"
#include "provider/host_state/announcements.h"

namespace Hostsvc {

/// Each operation runs on its caller's thread until it has ended the task.
class MaintenanceMode : public Component {
public:
    MaintenanceMode(const Welmo::Ref<HostDecommission>& host, const Welmo::Ref<Announcements>& announcements,
                    const Welmo::Ref<TaskProgress>& progress, const PhonehomeFinder& findPhonehomeCallback,
                    const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _host(host),
          _announcements(announcements),
          _progress(progress),
          _findPhonehomeCallback(findPhonehomeCallback),
          _logger(logger) {}

    void EnterMaintenanceMode(const Kor::Host::MaintenanceSpec* specification, Kor::Task* task);
    /// A cancel has no effect: the task tells what came of it.
    void ExitMaintenanceMode(Kor::Task* task);

private:
    void CancelOrFailEMMTask(const std::string& name, const Welmo::Ref<DecommissionRequest>& request) const;
    /// What the operation threw, as the fault for its task; null when it ended well.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> Try(const char* name, const std::function<void()>& operation) const;
    void ReconcilePexaEMMStatus(const Welmo::Ref<DecommissionRequest>& request, int retry) const;

    const Welmo::Ref<HostDecommission> _host;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<TaskProgress> _progress;
    const PhonehomeFinder _findPhonehomeCallback;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
