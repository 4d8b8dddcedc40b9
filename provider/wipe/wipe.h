// Erasing disks for good.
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

/// Only disks that somebody named are erased. What has begun is followed every 5 s until it ends, also when this
/// process did not begin it; until then the disk can't be claimed, and the daemon doesn't go idle.
class DiskWipes : public Component {
public:
    using Names = Ardel::Array<std::string>;
    using Statuses = Ardel::DataArray<Kor::Pexa::Host::WipeDiskStatus>;
    /// Throws for disks that nobody may erase now, though they are free.
    using DisksCheck = std::function<void(const std::vector<std::string>& disks)>;
    using AbortStatuses = Ardel::DataArray<Kor::Pexa::Host::AbortWipeDiskStatus>;

    /// Outside the daemon nothing is followed, and each question reads the records anew.
    DiskWipes(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, DisksCheck checkNotReserved, bool isDaemon,
              const Welmo::Ref<Welmo::Service::Logger>& logger);

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Returns when all disks are being erased; the task ends when they are done. Throws the fault that has ended it.
    void IssueWipeDisk(const Names& disks, Kor::Task* task);
    /// One for each name. Throws for a disk that isn't there.
    Welmo::Ref<Statuses> QueryWipeDiskStatus(const Names& disks);
    Welmo::Ref<AbortStatuses> AbortWipeDisk(const Names& disks);
    /// Throws a fault that names the first disk that is being wiped.
    void CheckNotWiping(const std::vector<std::string>& disks);
    /// When the disk's last wipe was asked for; empty when it was never wiped.
    std::string GetLastStart(const std::string& disk);

    /// The kernel has new disks of the storage pool erased. Returns when all are; throws when one can't be.
    void WipeStoragePoolDisks(const KelmCtl::Pexa::PexaInfoDisk::Luns& disks,
                              const HostCtl::Pexa::TaskProgressCbData& data);

protected:
    ~DiskWipes() override;

private:
    using Record = WipeDiskInfoCache::Record;
    class WipeDiskTask;
    struct News;

    /// Reads the stored records once, and follows those of wipes that an earlier daemon began.
    void RestoreLocked() REQUIRES(_wipeLock);
    void Restore();
    void RequireRecords();
    void Begin(const std::vector<std::string>& names, const Welmo::Ref<WipeDiskTask>& wipe);
    /// Records a wipe of each disk, and then asks the disk for it. Throws for the first one that refuses, and once the
    /// task is cancelled; those before it go on.
    void SendRequests(const std::vector<std::string>& disks, WipeDiskTask& wipe) REQUIRES(_wipeLock);
    void BeginToFollow(const Welmo::Ref<WipeDiskTask>& wipe) REQUIRES(_wipeLock);

    void MonitorWipeDiskTask();
    /// What there is to tell of the wipe. True: it is over.
    bool CheckWipeDiskTaskProgress(WipeDiskTask& wipe, News& news) REQUIRES(_wipeLock);
    /// Asks how far a disk has come.
    void FollowDisk(WipeDiskTask& wipe, size_t index) REQUIRES(_wipeLock);
    void Tell(const News& news) const;

    void WipeDiskCancelCallback(Kor::Task* task);
    Welmo::Ref<Kor::Pexa::Host::AbortWipeDiskStatus> Abort(const std::string& disk) const;
    void End(const Record& record, HostCtl::Pexa::WipeDiskState state) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const DisksCheck _checkNotReserved;
    const bool _isDaemon;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    WipeDiskInfoCache& _records = WipeDiskInfoCache::GetInstance();
    /// Held by whoever begins, ends or follows wipes. Nobody is told of a task's end meanwhile.
    Welmo::System::MutexValue _wipeLock;
    std::vector<Welmo::Ref<WipeDiskTask>> _wipeTasks GUARDED_BY(_wipeLock);  // those that aren't over
    bool _isStopped GUARDED_BY(_wipeLock) = false;
    const Welmo::Ref<Welmo::System::ConditionVariable> _ended = Welmo::System::SystemFactory::CreateConditionVariable();
    DelayedWork _monitor{5s};
    DelayedWork _restore{5s};
};

}  // namespace Hostsvc
