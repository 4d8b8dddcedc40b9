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

    /// Marks a flash disk that is not in use as a capacity disk.
    void TagCapacityFlash(const std::string& name) const;
    /// Throws "Disk is not marked as capacity flash" for one without the mark.
    void UntagCapacityFlash(const std::string& name) const;

    /// How the kernel runs its own disk jobs in this process. Null for none.
    void SetDiskOpEnqueuer(std::function<void(std::function<void()>)> enqueuer) const;
    void SetWipeStoragePoolDisksCallback(
        std::function<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> callback) const;

    /// Task reference, number of steps, step, percent of the step.
    static HostCtl::Pexa::Hook<void(const std::string&, int, int, int)> diskOpProgFun;

private:
    static HostCtl::Pexa::Hook<void(std::function<void()>)> _diskOpEnqueuer;
    static HostCtl::Pexa::Hook<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> _wipeStoragePoolDisks;
};

}  // namespace KelmCtl::Pexa
