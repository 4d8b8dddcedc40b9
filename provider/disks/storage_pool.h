#pragma once

#include "platform/object_framework/values.h"
#include "provider/disks/disk_groups.h"
#include "types/kor/pexa/host/disks.h"

namespace Hostsvc {

/// Adds, removes and unmounts the disks of this host's storage pool for API callers. The rules that DiskGroups
/// describes apply here, too. Only one operation that evacuates data can run at a time, either here or in DiskGroups.
class StoragePool : public Component {
public:
    using Names = Ardel::Array<std::string>;
    using Result = Welmo::Ref<Ardel::Any>;
    using Infos = Ardel::DataArray<Kor::Pexa::Host::StoragePoolDiskInfo>;

    StoragePool(const Welmo::Ref<DiskDecommission>& decommission, const DiskChanges& changes,
                const Welmo::Ref<DiskWipes>& wipes, const Welmo::Ref<DiskGroups>& diskGroups,
                const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend,
                const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _decommission(decommission),
          _changes(changes),
          _wipes(wipes),
          _diskGroups(diskGroups),
          _kernel(kernel),
          _backend(backend),
          _logger(logger) {}

    // The results of the next two functions are lists with one entry for each disk. The key is the disk's name, and the
    // value describes the disk's state.

    void AddStoragePoolDisk(Kor::Pexa::Host::AddStoragePoolDiskSpec* specification, Kor::Task* task, Result& result);
    void DeleteStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification, const RequestCluster& cluster,
                               int timeoutSeconds, Kor::Task* task, Result& result);

    /// If `force` is true, the data of the disks isn't evacuated.
    void UnmountStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                const RequestCluster& cluster, bool force, const std::string& reason, Kor::Task* task,
                                Result& result);
    void UnmountStoragePoolDisksByName(const Names& names, const RequestCluster& cluster, bool force,
                                       const std::string& mode, const std::string& reason, Kor::Task* task);
    void UpdateStoragePoolDisk(const Kor::Pexa::Host::UpdateStoragePoolDiskSpec& specification);
    /// Appends all disks of the pool to `infos`, including lost ones.
    void QueryStoragePoolDisks(Infos& infos);

private:
    using Entries = Ardel::DataArray<Ardel::KeyAnyValue>;

    /// Calls `attempt` for each item. All calls belong to one operation that may evacuate data, so the rules that
    /// DiskGroups describes apply. If items fail, logs their combined fault with the message `failure`, and throws it
    /// at the end.
    template <class Items, class Attempt>
    void MoveData(const Items& items, const std::string& mode, const RequestCluster& cluster, int timeoutSeconds,
                  Kor::Task* task, const char* failure, const Attempt& attempt);
    /// Returns the name of the disk with this storage uuid, or "pexa:" followed by the uuid if the disk is lost. Throws
    /// SystemError if the uuid is unknown.
    std::string GetDiskIdentifier(const std::string& uuid) const;
    /// Appends the current state of the disks with these names to `entries`. Skips unknown names.
    void Describe(const Names& names, Entries& entries);
    void DescribeAbsentDisk(const std::string& identifier, Ardel::MethodFault* fault, Entries& entries);

    const Welmo::Ref<DiskDecommission> _decommission;
    const DiskChanges _changes;
    const Welmo::Ref<DiskWipes> _wipes;
    const Welmo::Ref<DiskGroups> _diskGroups;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
