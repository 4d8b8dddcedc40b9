// What callers can do with the disks of this host's storage pool.
#pragma once

#include "platform/object_framework/values.h"
#include "provider/disks/disk_groups.h"
#include "types/kor/pexa/host/disks.h"

namespace Hostsvc {

/// Everything said of disk groups holds here too. Removing and unmounting moves data, and takes turns with the same on
/// disk groups.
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

    // Results are lists with an entry for each disk: its name, and what is to say of it.

    void AddStoragePoolDisk(Kor::Pexa::Host::AddStoragePoolDiskSpec* specification, Kor::Task* task, Result& result);
    void DeleteStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification, const RequestCluster& cluster,
                               int timeoutSeconds, Kor::Task* task, Result& result);

    /// With force no data is moved.
    void UnmountStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                const RequestCluster& cluster, bool force, const std::string& reason, Kor::Task* task,
                                Result& result);
    void UnmountStoragePoolDisksByName(const Names& names, const RequestCluster& cluster, bool force,
                                       const std::string& mode, const std::string& reason, Kor::Task* task);
    void UpdateStoragePoolDisk(const Kor::Pexa::Host::UpdateStoragePoolDiskSpec& specification);
    /// Appends the disks that the pool has, also those that are absent.
    void QueryStoragePoolDisks(Infos& infos);

private:
    using Entries = Ardel::DataArray<Ardel::KeyAnyValue>;

    /// Runs the operation on each item, with turns and stops as for disk groups, and throws the fault of those that
    /// failed.
    template <class Items, class Attempt>
    void MoveData(const Items& items, const std::string& mode, const RequestCluster& cluster, int timeoutSeconds,
                  Kor::Task* task, const char* failure, const Attempt& attempt);
    /// The disk's name, or "pexa:" + uuid for an absent one. Throws SystemError for an unknown uuid.
    std::string GetDiskIdentifier(const std::string& uuid) const;
    /// What has become of the disks of these names; unknown ones have no entry.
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
