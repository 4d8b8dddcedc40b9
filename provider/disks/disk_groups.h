#pragma once

#include <string>

#include "platform/base_types/pexa_systems.h"
#include "platform/base_types/tasks.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/backend/pexa_manager.h"
#include "provider/disks/disk_changes.h"
#include "provider/disks/disk_operation.h"
#include "provider/wipe/wipe.h"

namespace Hostsvc {

/// Adds, removes and unmounts this host's disk groups for API callers. The functions run on the caller's thread, and
/// report their progress to `task`. The caller must end the task. Don't hold a lock when you call them.
///
/// If one disk or mapping fails, the functions continue with the next one. At the end, they throw the fault, or, if
/// there were several, a PexaFault with the messages of all of them.
///
/// Functions that evacuate data have more rules:
/// - Only one of them can run at a time. If another one is running, they throw the fault for concurrent decommissions.
/// - If data must be evacuated, they don't change disks after the host has left the cluster to which it belonged when
///   the request arrived. The data of these disks could no longer be evacuated, and would be lost.
/// - They stop with RequestCanceled if the task is canceled, and with Timedout after `timeoutSeconds`. Zero or less
///   means that there is no timeout. Disks that were already removed or unmounted aren't added again. The disk that is
///   being evacuated remains in use. However, a host outside any cluster can't stop an evacuation, so it finishes this
///   disk first.
/// - They also stop with Timedout if they have to wait too long for another change to the disks. In that case, they
///   skip the remaining disks or mappings.
class DiskGroups : public Component {
public:
    using Mappings = Ardel::DataArray<Kor::Pexa::Host::DiskMapping>;
    using Names = Ardel::Array<std::string>;
    using Result = Welmo::Ref<Ardel::Any>;

    DiskGroups(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
               const Welmo::Ref<DiskDecommission>& decommission, const DiskChanges& changes,
               const Welmo::Ref<DiskWipes>& wipes, const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
               const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _decommission(decommission),
          _changes(changes),
          _wipes(wipes),
          _kernel(kernel),
          _backend(backend),
          _logger(logger) {}

    /// Returns the current state of the disks with these names. Returns all disks if `names` is null or empty.
    void QueryDisksForPexa(const Names* names, Welmo::Ref<Pexasvc::DiskResults>& results);

    void AddDisks(HostDisks* disks, Kor::Task* task, Result& result);
    void InitializeDisks(Mappings* mappings, const Welmo::Optional<std::uint8_t>& formatMode, Kor::Task* task,
                         Result& result);
    /// Adds all eligible disks of this host. Logs exceptions and doesn't throw them.
    void AddEligibleDisks(Kor::Task* task);
    /// Creates a deleted disk group again. See PexaManagerImpl::RecreateDiskGroup().
    std::vector<std::string> RecreateDiskGroup(const std::vector<std::string>& disks, bool isLwbEnabled,
                                               bool allowMissingDisks);
    /// Unmounts disk groups without evacuating their data.
    void UnmountDiskMapping(Mappings* mappings, Kor::Task* task, Result& result);

    // The next three functions evacuate data first, if `specification` requests it.
    void RemoveDisk(HostDisks* disks, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                    int timeoutSeconds, Kor::Task* task, Result& result);
    /// Set `isStep` to true if the removal is one step of a larger operation that reports the task's progress itself.
    void RemoveDiskMapping(Mappings* mappings, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                           const std::string& reason, int timeoutSeconds, Kor::Task* task, Result& result,
                           bool isStep = false);
    /// Sets `result` even if a fault is thrown.
    void UnmountDiskMappingEx(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                              const RequestCluster& cluster, int timeoutSeconds, const std::string& reason,
                              Kor::Task* task, Result& result);

    /// Tags flash disks as capacity disks, or removes the tag if `isCapacityFlash` is false. Skips disks that the host
    /// doesn't have.
    void UpdateCapacityFlashStatusForDisks(const Names* names, bool isCapacityFlash);
    void AddCapacityFlashTagForDisk(const std::string& name);
    /// Does nothing if the disk doesn't have the tag.
    void RemoveCapacityFlashTagForDisk(const std::string& name);

private:
    /// Throws a fault if one of the disks is being erased, or belongs to a disk group that is being rebuilt. The fault
    /// names the first of them.
    void CheckClaimable(const std::vector<std::string>& disks);
    /// Calls `change` for one mapping after the other, and adds the result of each to `results`. Returns the combined
    /// fault of those that failed, or null.
    template <class Change>
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> ChangeEachMapping(
        const Mappings& mappings, const DiskOperation& operation,
        Ardel::DataArray<Kor::Pexa::Host::DiskMapResult>& results, Change change);
    Welmo::Ref<Kor::Pexa::Host::DiskResult> DescribeRemovedDisk(Kor::Host::ScsiDisk* disk);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<DiskDecommission> _decommission;
    const DiskChanges _changes;
    const Welmo::Ref<DiskWipes> _wipes;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
