// The storage kernel's disks and disk groups.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/hooks.h"
#include "platform/kernel_control/progress.h"
#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

/// A request to mount the disks of the storage pool that are unmounted.
struct ClaimUnmountedSpDiskReq {
    uint8_t scheduled = 0;
    int32_t doWait = 0;  // both are the caller's
};

/// A disk to trim, and whether it is a cache disk.
using TrimmedDisk = std::pair<std::string, bool>;

/// All operations throw PexaCtlException, or PexaStorageException with the disk's name, and have then changed nothing.
/// Modes are "NoAction", "EnsureObjectAccessibility" and "EvacuateAllData": with the last two the call returns only
/// when the data has been moved. A lost disk may be named "pexa:" + its storage uuid.
class PexaInfoDisk {
public:
    using Luns = std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>>;

    /// The disks of these names, or all; names that the host does not have are left out.
    void QueryDisks(const std::vector<std::string>& names, std::vector<HostCtl::Pexa::PexaDiskRecord>& records,
                    bool withLost) const;
    void ListDiskGroups(std::vector<HostCtl::Pexa::DiskGroupRecord>& groups, bool withLostCacheDisk) const;
    /// All groups, also those with a lost cache disk. The flag has no effect.
    void ListDiskMappings(const Luns& luns, std::vector<HostCtl::Pexa::DiskGroupRecord>& groups, bool flag) const;
    /// With a cache disk: mounted as part of that disk's group.
    bool IsPexaDiskMounted(const Luns& luns, const std::string& name, const std::string& cacheDisk = "") const;

    /// Throws PexaExceptionLastRemainingHDD for a group's last capacity disk.
    void RemoveCapacityDisk(const std::string& name, const std::string& mode, const std::string& reason,
                            const HostCtl::Pexa::SequentialProgressStep& step) const;
    void RemoveDiskGroup(const std::string& cacheDisk, const std::string& mode, const std::string& reason,
                         const HostCtl::Pexa::SequentialProgressStep& step) const;

    // Taking a group back: its present disks are mounted again, with their data. Throws while its cache disk is absent.
    void RestampDiskGroupByUuid(const std::string& cacheDiskUuid, const HostCtl::Pexa::RestampProgressInfo& info) const;
    void RestampDiskGroupMembers(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks) const;
    /// The flag has no effect.
    void RestampDiskGroup(const std::string& cacheDisk, const HostCtl::Pexa::RestampProgressInfo& info,
                          bool flag) const;
    /// Mounts what is unmounted and was not unmounted on purpose. True: nothing is left to mount.
    bool ClaimUnmountedDiskgroup() const;

    /// The same for the storage pool.
    bool ClaimUnmountedSpDisk(ClaimUnmountedSpDiskReq& request) const;

    void QueryStoragePoolDisksNoLock(std::vector<HostCtl::Pexa::StoragePoolDiskInfo>& infos) const;
    /// To another format; 0 is the newest.
    void UpdateStoragePoolDisks(const std::vector<std::string>& uuids, int32_t version) const;

    // These run a job for each disk with the function of SetDiskOpEnqueuer, and return when all are done.

    /// Gives back the blocks without data: all of them, or only those of the product's own. Skips missing disks, and
    /// reports to the task of this text.
    void TrimDisks(const std::vector<TrimmedDisk>& disks, bool full, const std::string& task) const;
    /// Erases free disks, which nobody can claim meanwhile. The first children of the progress are theirs.
    void WipeDisks(const Luns& disks, HostCtl::Pexa::ParallelProgress& progress) const;

    /// Marks a flash disk that is not in use as a capacity disk.
    void TagCapacityFlash(const std::string& name) const;
    /// Throws "Disk is not marked as capacity flash" for one without the mark.
    void UntagCapacityFlash(const std::string& name) const;

    /// How the kernel runs its own disk jobs in this process. Null for none.
    void SetDiskOpEnqueuer(std::function<void(std::function<void()>)> enqueuer) const;
    void SetWipeStoragePoolDisksCallback(
        std::function<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> callback) const;

    /// Has disks erased that are to join the storage pool.
    void CallWipeStoragePoolDisks(const Luns& disks, const HostCtl::Pexa::TaskProgressCbData& data) const {
        _wipeStoragePoolDisks(disks, data);
    }

    /// Task reference, number of steps, step, percent of the step.
    static HostCtl::Pexa::Hook<void(const std::string&, int, int, int)> diskOpProgFun;

private:
    /// Returns when all are done. Throws the first failure; what the end of the process drops has failed.
    static void RunDiskJobs(const std::vector<std::function<void()>>& works);

    static HostCtl::Pexa::Hook<void(std::function<void()>)> _diskOpEnqueuer;
    static HostCtl::Pexa::Hook<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> _wipeStoragePoolDisks;
};

}  // namespace KelmCtl::Pexa
