#pragma once

#include <functional>
#include <vector>

#include "platform/base_types/tasks.h"
#include "platform/kernel_control/disk_sanitize.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"
#include "provider/wipe/wipe_checks.h"
#include "provider/wipe/wipe_records.h"
#include "types/kor/pexa/host/disks.h"

namespace Hostsvc {

/// Erases disks, which is also called wiping. Only disks that a caller has named are erased.
///
/// The daemon checks each running wipe every 5 s until it ends, even if an earlier daemon started it. Until then, the
/// disk can't be claimed, and the daemon doesn't exit, even if it is idle.
class DiskWipes : public Component {
public:
    using Names = Ardel::Array<std::string>;
    using Statuses = Ardel::DataArray<Kor::Pexa::Host::WipeDiskStatus>;
    /// Throws a fault if one of these unused disks is reserved for another purpose, and must not be erased now.
    using DisksCheck = std::function<void(const std::vector<std::string>& disks)>;
    using AbortStatuses = Ardel::DataArray<Kor::Pexa::Host::AbortWipeDiskStatus>;

    /// `isDaemon` is false if a program other than the daemon uses this class. In that case, running wipes aren't
    /// monitored, and each query reads the stored records again.
    DiskWipes(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, DisksCheck checkNotReserved, bool isDaemon,
              const Welmo::Ref<Welmo::Service::Logger>& logger);

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Makes the disks erase themselves, and returns as soon as all of them have started. The task ends when they have
    /// finished. If a wipe can't be started, ends the task with a fault, and throws the same fault.
    void IssueWipeDisk(const Names& disks, Kor::Task* task);
    /// Returns one status for each name. Throws a fault if a disk doesn't exist.
    Welmo::Ref<Statuses> QueryWipeDiskStatus(const Names& disks);
    /// Tries to stop the wipe of each disk. Returns one result for each name.
    Welmo::Ref<AbortStatuses> AbortWipeDisk(const Names& disks);
    /// Throws a fault if any of the disks is being erased. The fault names the first of them.
    void CheckNotWiping(const std::vector<std::string>& disks);
    /// Returns the time when the disk's last wipe was requested, or an empty string if the disk was never wiped.
    std::string GetLastStart(const std::string& disk);

    /// Erases new disks for the storage pool. The kernel calls this function before it adds them. Returns when all
    /// disks have finished. Throws an exception if a wipe can't be started, if the kernel fails to erase a disk, or if
    /// the daemon is shutting down. If a disk fails while it erases itself, throws nothing, and only stores the failure
    /// in the disk's record.
    void WipeStoragePoolDisks(const KelmCtl::Pexa::PexaInfoDisk::Luns& disks,
                              const HostCtl::Pexa::TaskProgressCbData& data);

protected:
    ~DiskWipes() override;

private:
    using Record = WipeDiskInfoCache::Record;
    class WipeDiskTask;
    struct TaskUpdate;

    /// In the daemon, the first call reads the stored records, and starts to monitor wipes that an earlier daemon
    /// began. In other programs, each call reads the stored records again.
    void RestoreLocked() REQUIRES(_wipeLock);
    /// Calls RestoreLocked(). If that fails, tries again after 5 s.
    void Restore();
    /// Reads the stored records if no thread has read them yet.
    void RequireRecords();
    /// Checks whether the disks can be erased, and starts to erase them.
    void StartWipe(const std::vector<std::string>& names, const Welmo::Ref<WipeDiskTask>& wipe);
    /// For each disk, stores a record of the wipe, requests the wipe from the disk, and then confirms the record. Stops
    /// and throws a fault if a disk refuses, or if the task was canceled. Disks that have already started continue to
    /// erase themselves.
    void SendRequests(const std::vector<std::string>& disks, WipeDiskTask& wipe) REQUIRES(_wipeLock);
    void StartMonitoring(const Welmo::Ref<WipeDiskTask>& wipe) REQUIRES(_wipeLock);

    void MonitorWipeDiskTask();
    /// Updates the records of all disks in `wipe`, and sets `update` to the changes for the task. Returns true if all
    /// disks have finished.
    bool CheckWipeDiskTaskProgress(WipeDiskTask& wipe, TaskUpdate& update) REQUIRES(_wipeLock);
    /// Updates the record of one disk if the disk has made progress or has finished.
    void UpdateDiskRecord(WipeDiskTask& wipe, size_t index) REQUIRES(_wipeLock);
    /// Sends the changes to the task. Don't hold the wipe lock during this call.
    void UpdateTask(const TaskUpdate& update) const;

    void WipeDiskCancelCallback(Kor::Task* task);
    Welmo::Ref<Kor::Pexa::Host::AbortWipeDiskStatus> Abort(const std::string& disk) const;
    /// Records that a disk has begun to erase itself. If the store fails, only logs that.
    void Confirm(WipeDiskTask& wipe, size_t index) REQUIRES(_wipeLock);
    void End(const Record& record, HostCtl::Pexa::WipeDiskState state) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const DisksCheck _checkNotReserved;
    const bool _isDaemon;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    WipeDiskInfoCache& _records = WipeDiskInfoCache::GetInstance();
    /// Held while wipes are started, stopped or checked, but not while their tasks are updated.
    Welmo::System::MutexValue _wipeLock;
    std::vector<Welmo::Ref<WipeDiskTask>> _wipeTasks GUARDED_BY(_wipeLock);  // wipes that haven't finished
    bool _isStopped GUARDED_BY(_wipeLock) = false;
    /// Signaled after each check of the running wipes, and when this component stops.
    const Welmo::Ref<Welmo::System::ConditionVariable> _wipesChecked =
        Welmo::System::SystemFactory::CreateConditionVariable();
    DelayedWork _monitor{5s};
    DelayedWork _restore{5s};
};

}  // namespace Hostsvc
