// Operations that move data off disks: one at a time, and each can be stopped.
#pragma once

#include <string>

#include "platform/base_types/pexa_systems.h"
#include "platform/base_types/tasks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/backend/pexa_manager.h"
#include "provider/disks/disk_decommission.h"
#include "provider/host_state/request_cluster.h"

namespace Hostsvc {

/// "NoAction", "EnsureObjectAccessibility" or "EvacuateAllData". Without a specification or a mode in it nothing is
/// moved. Throws InvalidArgument for an action that it doesn't know: falling back to none could lose data.
std::string GetDataEvacuationMode(const Kor::Host::MaintenanceSpec* specification);

/// The running operation, from its constructor to its destructor.
class DiskOperation {
public:
    /// Throws the concurrent-decommission fault while another one runs, which goes on undisturbed. Without a task
    /// nobody can cancel it. `mode` is a data evacuation mode: once the host has left the request's cluster, only disks
    /// whose data isn't to be moved may go.
    DiskOperation(const Welmo::Ref<DiskDecommission>& decommission, const std::string& mode,
                  const RequestCluster& cluster, Kor::Task* task, const Welmo::Ref<Welmo::Service::Logger>& logger);
    ~DiskOperation();
    DiskOperation(const DiskOperation&) = delete;
    DiskOperation& operator=(const DiskOperation&) = delete;

    /// From now on the task's cancel stops the operation, and so does the end of that many seconds, if there are any.
    void StopWithin(int timeoutSeconds);
    /// Throws RequestCanceled or Timedout once one of them has stopped it.
    void CheckStopped() const;
    /// Returns when the kernel has finished cancelling an earlier disk decommission. Throws as CheckStopped does.
    void WaitForEarlierCancel() const;

    /// One of its items, for the storage backend.
    Pexasvc::OperationItem MakeItem(std::size_t count, std::uint32_t index) const;
    /// What the operation ends with, when this is the fault of its items: null if they have none, else the reason for
    /// which it was stopped, if it was.
    Welmo::Ref<Ardel::MethodFault> GetFault(const Welmo::Ref<Ardel::MethodFault>& ofItems) const;

private:
    void StopUponCancel();
    void KeepTaskAlive() const;

    const Welmo::Ref<DiskDecommission> _decommission;
    const bool _movesData;
    const RequestCluster _cluster;
    const Welmo::Ref<Kor::Task> _task;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<DiskEvacuation> _evacuation;
    Welmo::Ref<Welmo::System::ScheduledItem> _timeout;
};

}  // namespace Hostsvc
