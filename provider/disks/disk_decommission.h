// Stops the evacuation of disks, and deletes decommissioning records that are stuck. The storage kernel keeps such a
// record in the cluster's directory for each disk that it evacuates.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/object_framework/fault.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/directory/decommission_entry.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// An operation that makes the kernel evacuate one disk after the other, and that can be stopped. After End(), it
/// ignores late cancel requests, timeouts and directory events.
class DiskEvacuation : public Welmo::ObjectImpl {
public:
    explicit DiskEvacuation(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    // The next two functions stop the operation. They have no effect if it was already stopped. They ask the kernel to
    // cancel the evacuation of the current disk, and repeat this every second until the disk is finished. They may
    // block for a minute if the directory doesn't respond.
    void CancelDiskDecommission();
    void StopDiskDecommissionOnTimeout();

    /// Returns the fault that stopped the operation (RequestCanceled or Timedout), or null if it wasn't stopped.
    Welmo::Ref<Ardel::MethodFault> GetReason() const;
    /// Waits for the given time or until the operation is stopped. Returns false if the daemon is shutting down.
    bool Sleep(std::int64_t micros) const;
    /// Must be called before the kernel evacuates a disk. `disk` is its storage uuid, or empty if the kernel doesn't
    /// know the disk. If the operation was stopped, throws the fault that GetReason() returns. In that case, the disk
    /// must not be evacuated.
    void BeginDisk(const std::string& disk);
    /// Ends the evacuation that BeginDisk() started, and stops its timeout. Call this even if the kernel refused.
    void EndDisk();
    /// Ends the operation. If a request to cancel a disk's evacuation is being written, waits for that. If the kernel
    /// finished the disk before it read the request, deletes the disk's record, because the request would stop the next
    /// evacuation of this disk.
    ///
    /// Returns the disk's uuid if the record may still exist, otherwise a zero uuid. For example, if the host has left
    /// its cluster, the record can't be deleted, and is still there when the host returns. Throws no exceptions.
    PEXAUUID End();

    /// Handles a change to the decommissioning record of any disk. Called on the directory's queue. Restarts the
    /// timeout: if there is no further event for "PexaDecomAbortWaitTime" seconds, the operation is stopped. If the
    /// record of the current disk was deleted, or the subscription to the records has ended, only cancels the timeout.
    void ScheduleDecomAbortTimer(const EntryEvent& event);
    /// Ends all waits for the directory and prevents retries, because the daemon is shutting down.
    void Shutdown();

private:
    /// Sets the reason and wakes waiting threads. Returns false if the operation was already stopped or has ended.
    bool Stop(Ardel::MethodFault* reason);
    void StopOnTimeout(Ardel::MethodFault* reason);
    /// Asks the kernel to cancel the evacuation of the current disk, and repeats this every second. Returns false if
    /// the disk has no record that shows an evacuation.
    bool UpdateDiskDecomEntry();
    /// Stops the operation because of a timeout. Does nothing if `progressCount` isn't the current value of
    /// `_progressCount`, which means that the timer is outdated. `seconds` is the length of the timeout.
    void Abort(std::uint64_t progressCount, std::int64_t seconds);
    void CancelAbortTimerLocked() REQUIRES(_lock);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<Welmo::System::ConditionVariable> _stopped =
        Welmo::System::SystemFactory::CreateConditionVariable();

    mutable Welmo::System::MutexValue _lock;
    Welmo::Ref<Ardel::MethodFault> _reason GUARDED_BY(_lock);
    PEXAUUID _disk GUARDED_BY(_lock){};  // the disk that is being evacuated, or zero
    bool _hasEnded GUARDED_BY(_lock) = false;
    std::uint64_t _progressCount GUARDED_BY(_lock) = 0;  // changes with each timer, so that outdated ones are ignored
    Welmo::Ref<Welmo::System::ScheduledItem> _abortTimer GUARDED_BY(_lock);

    /// Held while a disk's record is written, which may take a minute. Events are handled without this lock.
    Welmo::System::MutexValue _writeLock;
    PEXAUUID _canceled GUARDED_BY(_writeLock){};               // the last disk whose evacuation was canceled, or zero
    std::uint32_t _phase GUARDED_BY(_writeLock) = DECOM_NONE;  // the phase that was written to this disk's record
    const Welmo::Ref<QUILMContext> _context{new QUILMContext};
    DelayedWork _retry{1s};
};

/// Ensures that only one operation at a time evacuates disks of this host. Deletes decommissioning records that are
/// stuck.
class DiskDecommission : public Component {
public:
    explicit DiskDecommission(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    void Stop() override;

    /// Throws the fault for concurrent decommissions if another operation is running. The other operation isn't
    /// affected.
    void Begin(const Welmo::Ref<DiskEvacuation>& operation);
    /// Ends the running operation. `leftCancel` is the result of DiskEvacuation::End().
    void End(const PEXAUUID& leftCancel = {});
    bool IsActive() const { return static_cast<bool>(GetRunning()); }

    /// Handles a change to a disk's record. Called on the directory's queue.
    void QUILMDiskDecommEntryUpdate(const EntryEvent& event);

private:
    /// A record that has failed or is being cleaned up, and the times when each of these phases was first seen. Reset
    /// when the record is deleted.
    struct Watched {
        PEXAUUID disk{};
        std::optional<std::int64_t> failedSince{};
        std::optional<std::int64_t> cleaningSince{};
    };

    Welmo::Ref<DiskEvacuation> GetRunning() const;
    /// Finds a record that is stuck, and deletes it. Checks again every 10 s while there are any records.
    void DeleteQuilmDiskDecomEntry();
    /// Returns true if the kernel no longer handles this record, so that it must be deleted.
    bool IsStuck(const PEXAUUID& disk, const QuilmDecomStateEntry& record);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    mutable Welmo::System::MutexValue _lock;
    Welmo::Ref<DiskEvacuation> _running GUARDED_BY(_lock);
    bool _isStopped GUARDED_BY(_lock) = false;
    Watched _watched GUARDED_BY(_lock);
    /// A disk whose record may still ask the kernel to cancel an evacuation that has already ended. Zero if there is
    /// none.
    PEXAUUID _leftCancel GUARDED_BY(_lock){};
    DelayedWork _checkNow{0s};
    DelayedWork _checkAgain{10s};
};

}  // namespace Hostsvc
