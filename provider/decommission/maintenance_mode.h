#pragma once

#include "provider/decommission/host_decommission.h"
#include "provider/decommission/phonehome.h"
#include "provider/host_state/announcements.h"

namespace Hostsvc {

/// Runs the tasks that put this host into maintenance mode and take it out again. Each function runs on the caller's
/// thread, and ends its task before it returns.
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

    /// `cluster` is the cluster to which this host belonged when the request arrived.
    void EnterMaintenanceMode(const Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                              Kor::Task* task);
    /// Leaves maintenance mode. Canceling the task has no effect: the task still ends with the result of the operation.
    void ExitMaintenanceMode(Kor::Task* task);

private:
    /// Handles the cancellation of a task. `name` is the name of the task's operation.
    void CancelOrFailEMMTask(const std::string& name, const Welmo::Ref<DecommissionRequest>& request) const;
    /// Runs the operation. Returns null if it succeeds, and otherwise the fault with which the task must end. `name` is
    /// used in log messages.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> CatchFault(const char* name,
                                                            const std::function<void()>& operation) const;
    /// Takes the host out of maintenance mode if another program has ended the request's task with an error, although
    /// the host was decommissioned. Does nothing if the host was already in maintenance mode before the request, or if
    /// another operation has started since then. While the task is still running, or if the host can't be taken out of
    /// maintenance mode, tries again every 5 s, for up to 30 s. `retry` is the number of earlier attempts.
    void ReconcilePexaEMMStatus(const Welmo::Ref<DecommissionRequest>& request, int retry) const;

    const Welmo::Ref<HostDecommission> _host;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<TaskProgress> _progress;
    const PhonehomeFinder _findPhonehomeCallback;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
