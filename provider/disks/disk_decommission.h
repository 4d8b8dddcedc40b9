// Data that the kernel moves off this host's disks, as the directory records it for each disk: it can be stopped under
// way, and records that are stuck go.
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

/// One operation that has disks evacuated: why it must stop, and the disk that is in work. Cancels, time-outs and the
/// directory's events may come late; once the operation has ended they have no effect.
class DiskEvacuation : public Welmo::ObjectImpl {
public:
    explicit DiskEvacuation(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    // These stop the operation, unless something did before: the first reason counts. The kernel is told to give up the
    // disk in work, and told again while it doesn't. They may block.
    void CancelDiskDecommission();
    void StopDiskDecommissionOnTimeout();

    /// RequestCanceled or Timedout once the operation was stopped, else null.
    Welmo::Ref<Ardel::MethodFault> GetReason() const;
    /// Waits that long, or until it is stopped. False: the daemon ends.
    bool Sleep(std::int64_t micros) const;
    /// The kernel is about to evacuate this disk, by storage uuid; empty for one that it doesn't know. Throws the
    /// reason when there is one: then it must not.
    void BeginDisk(const std::string& disk);
    /// The kernel has done or refused it.
    void EndDisk();
    /// Lets a cancel that is just being written end, and takes it back if it came too late. Throws nothing. The disk
    /// whose cancel may be left, zero for none: the host may have left its cluster, and find it there when it returns.
    PEXAUUID End();

    /// An event of any disk's record, on the directory's queue: the operation times out "PexaDecomAbortWaitTime"
    /// seconds after the last one, but not once the record of the disk in work is gone.
    void ScheduleDecomAbortTimer(const EntryEvent& event);
    /// At the daemon's end: nobody waits for the directory any more.
    void GiveUp();

private:
    bool Stop(Ardel::MethodFault* reason);
    void StopOnTimeout(Ardel::MethodFault* reason);
    /// Tells the kernel to give up the disk in work, and does so again in a second. False: no record says that it is at
    /// it.
    bool UpdateDiskDecomEntry();
    /// Stops the operation if the kernel has shown no progress since the timer with this number of `_progressCount` was
    /// set, `seconds` ago.
    void Abort(std::uint64_t progressCount, std::int64_t seconds);
    void CancelAbortTimerLocked() REQUIRES(_lock);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<Welmo::System::ConditionVariable> _stopped =
        Welmo::System::SystemFactory::CreateConditionVariable();

    mutable Welmo::System::MutexValue _lock;
    Welmo::Ref<Ardel::MethodFault> _reason GUARDED_BY(_lock);
    PEXAUUID _disk GUARDED_BY(_lock){};  // zero for none
    bool _hasEnded GUARDED_BY(_lock) = false;
    std::uint64_t _progressCount GUARDED_BY(_lock) = 0;  // of life; a timer counts only while none came after it
    Welmo::Ref<Welmo::System::ScheduledItem> _abortTimer GUARDED_BY(_lock);

    /// Held while the record is written, which may take half a minute. No event needs it.
    Welmo::System::MutexValue _writing;
    PEXAUUID _canceled GUARDED_BY(_writing){};               // the disk for which a cancel was written, zero for none,
    std::uint32_t _phase GUARDED_BY(_writing) = DECOM_NONE;  // and how
    const Welmo::Ref<QUILMContext> _context{new QUILMContext};
    DelayedWork _again{1s};
};

/// The records of this host's disks. One operation at a time has disks evacuated.
class DiskDecommission : public Component {
public:
    explicit DiskDecommission(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    void Stop() override;

    /// Throws the concurrent-decommission fault while another operation runs, which goes on undisturbed.
    void Begin(const Welmo::Ref<DiskEvacuation>& operation);
    /// With what the operation's own end answers.
    void End(const PEXAUUID& leftCancel = {});
    bool IsActive() const { return static_cast<bool>(GetRunning()); }

    /// An event of a record, on the directory's queue.
    void QUILMDiskDecommEntryUpdate(const EntryEvent& event);

private:
    /// A record that has failed or is being cleaned up, and since when. It ends with the record.
    struct Watched {
        PEXAUUID disk{};
        std::optional<std::int64_t> failedSince{};
        std::optional<std::int64_t> cleaningSince{};
    };

    Welmo::Ref<DiskEvacuation> GetRunning() const;
    /// Deletes a record that the kernel doesn't finish. While there are any, it looks again every 10 s.
    void DeleteQuilmDiskDecomEntry();
    bool IsStuck(const PEXAUUID& disk, const QuilmDecomStateEntry& record);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    mutable Welmo::System::MutexValue _lock;
    Welmo::Ref<DiskEvacuation> _running GUARDED_BY(_lock);
    bool _isStopped GUARDED_BY(_lock) = false;
    Watched _watched GUARDED_BY(_lock);
    PEXAUUID _leftCancel GUARDED_BY(_lock){};  // the disk with a cancel that nobody carries out, zero for none
    DelayedWork _checkNow{0s};
    DelayedWork _checkAgain{10s};
};

}  // namespace Hostsvc
