// Operations that move data off disks: one at a time, and each can be stopped between its disks.
#pragma once

#include <string>

#include "platform/base_types/pexa_systems.h"
#include "platform/base_types/tasks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/backend/pexa_manager.h"
#include "provider/util/provider_lock.h"

namespace Hostsvc {

/// "NoAction", "EnsureObjectAccessibility" or "EvacuateAllData". Without a specification or a mode in it nothing is
/// moved. Throws InvalidArgument for an action that it doesn't know: falling back to none could lose data.
std::string GetDataEvacuationMode(const Kor::Host::MaintenanceSpec* specification);

/// Whether such an operation runs. The provider makes it, and whoever moves data shares it.
struct DecommissionFlag : Welmo::ObjectImpl {
    explicit DecommissionFlag(const Welmo::Ref<Welmo::System::LockableObject>& providerLock) : lock(providerLock) {}
    const Welmo::Ref<Welmo::System::LockableObject> lock;
    bool isSet GUARDED_BY(theProviderLock) = false;
};

/// The running operation, from its constructor to its destructor.
class DiskOperation {
public:
    /// Throws the concurrent-decommission fault while another one runs, which goes on undisturbed. Without a task
    /// nobody can cancel it.
    DiskOperation(const Welmo::Ref<DecommissionFlag>& flag, Kor::Task* task,
                  const Welmo::Ref<Welmo::Service::Logger>& logger);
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

private:
    class StopRecord;

    void StopUponCancel();
    void ShowThatItIsAlive() const;

    const Welmo::Ref<DecommissionFlag> _flag;
    const Welmo::Ref<Kor::Task> _task;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<StopRecord> _stop;
    Welmo::Ref<Welmo::System::ScheduledItem> _timeout;
};

}  // namespace Hostsvc
