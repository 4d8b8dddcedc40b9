// What callers can do with this host's disk groups.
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

/// Operations run on the caller's thread and report to its task, which the caller ends. Hold no lock.
///
/// Every disk or mapping is tried. The fault of those that failed is thrown at the end: one item's own fault, or a
/// PexaFault with the messages of all.
///
/// Operations that move data leave the disks alone once the host has left the request's cluster: their data would be
/// lost. They run one at a time; a second one gets the concurrent-decommission fault. A cancel of the
/// task, or the end of the time-out (seconds, none for 0 or less), stops them with RequestCanceled or Timedout. A disk
/// whose data is just being moved stays; outside a cluster, which can't stop that, it is finished. What was done by
/// then stays done.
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

    /// The present state of the disks of these names; of all for none or an empty list.
    void QueryDisksForPexa(const Names* names, Welmo::Ref<Pexasvc::DiskResults>& results);

    void AddDisks(HostDisks* disks, Kor::Task* task, Result& result);
    void InitializeDisks(Mappings* mappings, const Welmo::Optional<std::uint8_t>& formatMode, Kor::Task* task,
                         Result& result);
    /// Failures are logged and go no further.
    void AddEligibleDisks(Kor::Task* task);
    /// As the storage backend does it.
    std::vector<std::string> FormGroupAgain(const std::vector<std::string>& disks, bool isLwbEnabled, bool mayLeaveOut);
    /// Moves no data.
    void UnmountDiskMapping(Mappings* mappings, Kor::Task* task, Result& result);

    // These move data.
    void RemoveDisk(HostDisks* disks, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                    int timeoutSeconds, Kor::Task* task, Result& result);
    /// As a step of a larger operation it leaves the task's progress to that.
    void RemoveDiskMapping(Mappings* mappings, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                           const std::string& reason, int timeoutSeconds, Kor::Task* task, Result& result,
                           bool isStep = false);
    /// The results are there also when a fault is thrown.
    void UnmountDiskMappingEx(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                              const RequestCluster& cluster, int timeoutSeconds, const std::string& reason,
                              Kor::Task* task, Result& result);

    /// Marks flash disks for capacity, or takes the mark back. Names that the host doesn't have are passed over.
    void UpdateCapacityFlashStatusForDisks(const Names* names, bool isCapacityFlash);
    void AddCapacityFlashTagForDisk(const std::string& name);
    /// A disk without the mark is no failure.
    void RemoveCapacityFlashTagForDisk(const std::string& name);

private:
    /// Throws a fault that names the first disk that is being wiped or rebuilt.
    void CheckClaimable(const std::vector<std::string>& disks);
    /// Changes one mapping after the other, and collects what came of each. Returns their fault.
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
