// Manages operations that evacuate disks: only one of them can run at a time, and each can be stopped.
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

/// Returns the evacuation mode that the specification requests: "NoAction", "EnsureObjectAccessibility" or
/// "EvacuateAllData". Returns "NoAction" if `specification` is null or contains no mode. Throws InvalidArgument if the
/// mode is unknown, because using "NoAction" instead could lose data.
std::string GetDataEvacuationMode(const Kor::Host::MaintenanceSpec* specification);

/// An operation that removes or unmounts disks, and may evacuate their data first. It runs from the constructor to the
/// destructor.
class DiskOperation {
public:
    /// Throws the fault for concurrent decommissions if another operation is running. The other operation isn't
    /// affected. `mode` is the result of GetDataEvacuationMode(). If it requires an evacuation, disks can be changed
    /// only while the host is in `cluster`. `task` may be null, but then the operation can't be canceled.
    DiskOperation(const Welmo::Ref<DiskDecommission>& decommission, const std::string& mode,
                  const RequestCluster& cluster, Kor::Task* task, const Welmo::Ref<Welmo::Service::Logger>& logger);
    ~DiskOperation();
    DiskOperation(const DiskOperation&) = delete;
    DiskOperation& operator=(const DiskOperation&) = delete;

    /// From now on, the operation stops if its task is canceled, or after `timeoutSeconds`. Zero or less means that
    /// there is no timeout.
    void StopWithin(int timeoutSeconds);
    /// Throws RequestCanceled or Timedout if the operation was stopped.
    void CheckStopped() const;
    /// Waits until the kernel has finished canceling an earlier decommissioning of a disk. Throws RequestCanceled or
    /// Timedout if this operation is stopped in the meantime, and RequestCanceled if the daemon is shutting down.
    void WaitForEarlierCancel() const;

    /// Describes one item of this operation for the storage backend. `count` is the number of items in the operation,
    /// and `index` is the position of this one, starting with 0.
    Pexasvc::OperationItem MakeItem(std::size_t count, std::uint32_t index) const;
    /// Returns the fault with which the operation ends, or null if no item failed. `itemFault` is the combined fault
    /// of the items. If the operation was stopped, returns the reason for that instead.
    Welmo::Ref<Ardel::MethodFault> GetFault(const Welmo::Ref<Ardel::MethodFault>& itemFault) const;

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
