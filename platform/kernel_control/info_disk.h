// Manages the host's disks and disk groups through the storage kernel.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/hooks.h"
#include "platform/kernel_control/progress.h"
#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

/// A request to mount the unmounted disks of the storage pool. The kernel ignores both fields; they are for the
/// caller's own use.
struct ClaimUnmountedSpDiskReq {
    uint8_t scheduled = 0;
    int32_t doWait = 0;
};

/// The name of a disk to trim, and whether it is a cache disk.
using TrimmedDisk = std::pair<std::string, bool>;

/// Manages the host's disks. An operation that fails changes nothing, and throws PexaCtlException, or
/// PexaStorageException with the disk's name.
///
/// The `mode` parameters are "NoAction", "EnsureObjectAccessibility" or "EvacuateAllData". With the last two, the call
/// first evacuates the data, and returns only when that is done.
class PexaInfoDisk {
public:
    using Luns = std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>>;

    /// Returns the records of the disks with these names, or of all disks if `names` is empty. Ignores unknown names.
    /// Lost disks have no name. They are returned only if `names` is empty and `withLost` is true.
    void QueryDisks(const std::vector<std::string>& names, std::vector<HostCtl::Pexa::PexaDiskRecord>& records,
                    bool withLost) const;
    void ListDiskGroups(std::vector<HostCtl::Pexa::DiskGroupRecord>& groups, bool withLostCacheDisk) const;
    /// Returns all disk groups, including those whose cache disk is lost. The flag has no effect.
    void ListDiskMappings(const Luns& luns, std::vector<HostCtl::Pexa::DiskGroupRecord>& groups, bool flag) const;
    /// Returns true if the disk is mounted. If `cacheDisk` isn't empty, the disk must also belong to that cache disk's
    /// group.
    bool IsPexaDiskMounted(const Luns& luns, const std::string& name, const std::string& cacheDisk = "") const;

    /// Removes a capacity disk from its group. Throws PexaExceptionLastRemainingHDD if it is the group's last one.
    void RemoveCapacityDisk(const std::string& name, const std::string& mode, const std::string& reason,
                            const HostCtl::Pexa::SequentialProgressStep& step) const;
    void RemoveDiskGroup(const std::string& cacheDisk, const std::string& mode, const std::string& reason,
                         const HostCtl::Pexa::SequentialProgressStep& step) const;

    // The restamp functions remount the disks of an existing disk group, and keep their data. They skip absent disks,
    // but throw if the cache disk is absent.
    void RestampDiskGroupByUuid(const std::string& cacheDiskUuid, const HostCtl::Pexa::RestampProgressInfo& info) const;
    void RestampDiskGroupMembers(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks) const;
    /// Remounts the disk group of this cache disk. The flag has no effect.
    void RestampDiskGroup(const std::string& cacheDisk, const HostCtl::Pexa::RestampProgressInfo& info,
                          bool flag) const;
    /// Mounts the disk groups that are unmounted, except those that were unmounted on purpose. Returns true if nothing
    /// is left to mount.
    bool ClaimUnmountedDiskgroup() const;

    /// Mounts the disks of the storage pool that are unmounted, except those that were unmounted on purpose. Returns
    /// true if nothing is left to mount.
    bool ClaimUnmountedSpDisk(ClaimUnmountedSpDiskReq& request) const;

    void QueryStoragePoolDisksNoLock(std::vector<HostCtl::Pexa::StoragePoolDiskInfo>& infos) const;
    /// Converts the disks to this format version. 0 means the newest version.
    void UpdateStoragePoolDisks(const std::vector<std::string>& uuids, int32_t version) const;

    // TrimDisks() and WipeDisks() run a job for each disk, and return when all jobs are done. They start the jobs with
    // the function that was set by SetDiskOpEnqueuer().

    /// Trims the disks, which means telling them which blocks hold no data. If `full` is false, trims only blocks that
    /// belong to the storage product. Skips missing disks. `task` is the reference of the task that receives the
    /// progress.
    void TrimDisks(const std::vector<TrimmedDisk>& disks, bool full, const std::string& task) const;
    /// Erases unused disks, which can't be claimed until they are erased. Reports the progress of each disk to the
    /// child of `progress` with the same index.
    void WipeDisks(const Luns& disks, HostCtl::Pexa::ParallelProgress& progress) const;

    /// Marks an unused flash disk as a capacity disk.
    void TagCapacityFlash(const std::string& name) const;
    /// Removes the mark that TagCapacityFlash() sets. If the disk isn't marked, throws an exception with the message
    /// "Disk is not marked as capacity flash".
    void UntagCapacityFlash(const std::string& name) const;

    /// Sets the function that runs the kernel's disk jobs in this process. Null means that the calling thread runs
    /// them.
    void SetDiskOpEnqueuer(std::function<void(std::function<void()>)> enqueuer) const;
    void SetWipeStoragePoolDisksCallback(
        std::function<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> callback) const;

    /// Calls the function that was set by SetWipeStoragePoolDisksCallback(). That function erases disks before they are
    /// added to the storage pool.
    void CallWipeStoragePoolDisks(const Luns& disks, const HostCtl::Pexa::TaskProgressCbData& data) const {
        _wipeStoragePoolDisks(disks, data);
    }

    /// Reports the progress of a disk operation. The arguments are the task's reference, the number of steps, the
    /// current step, and that step's progress in percent.
    static HostCtl::Pexa::Hook<void(const std::string&, int, int, int)> diskOpProgFun;

private:
    /// Runs one job for each function, and returns when all are done. Throws the exception of the first job that
    /// failed. A job that never ran because the process is shutting down counts as failed.
    static void RunDiskJobs(const std::vector<std::function<void()>>& works);

    static HostCtl::Pexa::Hook<void(std::function<void()>)> _diskOpEnqueuer;
    static HostCtl::Pexa::Hook<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> _wipeStoragePoolDisks;
};

}  // namespace KelmCtl::Pexa
