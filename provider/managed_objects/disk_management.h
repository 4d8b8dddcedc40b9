#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/host_system/task_work.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

/// Serves some methods of the managed object "ha-pexa-disk-management-system". Python scripts serve its other methods.
/// Any number of calls may run at the same time.
class PexaDiskManagementSystemImpl : public Kor::Host::PexaDiskManagementSystemSkeleton,
                                     public Ardel::ManagedObjectImpl {
public:
    /// The methods that this class implements, by their names in API calls. A script can implement others.
    static constexpr std::initializer_list<const char*> kServed = {
        "TrimPexaDisks",
        "UpdateCapacityFlashStatusForDisks",
        "UpgradeFormatVersionForDiskMapping",
        "PexaQueryNamespaceUuids",
        "PexaQueryHostStoragePoolDisks",
        "PexaHostUpdateStoragePoolDisk",
        "PexaUnmountHostStoragePoolDisks",
        "PexaUnmountHostStoragePoolDisksByName",
        "PexaRebuildDiskGroup",
    };

    using Names = Ardel::Array<std::string>;
    using OptionalText = Welmo::Optional<std::string>;
    using OptionalFlag = Welmo::Optional<bool>;
    using DeletionSpec = Kor::Pexa::Host::DeleteStoragePoolDiskSpec;
    using PoolDiskInfos = Ardel::DataArray<Kor::Pexa::Host::StoragePoolDiskInfo>;

    /// `diskTasks` is the queue that runs the disk tasks, one at a time.
    PexaDiskManagementSystemImpl(const std::string& id, const Welmo::Ref<PexaSystemProvider>& provider,
                                 const Welmo::Ref<Welmo::System::WorkQueue>& diskTasks)
        : ManagedObjectImpl(id), _provider(provider), _diskTasks(diskTasks) {}

    // These methods start a task and return it. They throw a fault if the task can't be started. disk_tasks.cpp defines
    // them.

    void TrimPexaDisks(Kor::Pexa::Host::TrimDiskSpec* spec, const OptionalText& trimOption,
                       Welmo::Ref<Ardel::MoRef>& task) override;
    void UnmountStoragePoolDisks(DeletionSpec* spec, const OptionalFlag& force, const OptionalText& evacuationReason,
                                 Welmo::Ref<Ardel::MoRef>& task) override;
    void UnmountStoragePoolDisksByName(Names* disks, const OptionalText& evacuationMode, const OptionalFlag& force,
                                       const OptionalText& evacuationReason, Welmo::Ref<Ardel::MoRef>& task) override;
    void RebuildDiskGroup(Kor::Pexa::Host::DecommissionMode* mode, const OptionalText& ssd, const OptionalText& uuid,
                          const OptionalText& trimOption, const OptionalText& evacuationReason,
                          Welmo::Ref<Ardel::MoRef>& task) override;

    // These methods do their work before they return. disk_management.cpp defines them.

    bool UpdateCapacityFlashStatusForDisks(Names* disks, bool enabled) override;
    /// Converts the disks of a disk group to the newest format version. `diskMapping` is the name of the group's cache
    /// disk.
    void UpgradeFormatVersionForDiskMapping(const std::string& diskMapping) override;
    /// Returns the uuids of all objects in the host's first cluster that have a name.
    void PexaQueryNamespaceUuids(Welmo::Ref<Names>& uuids) override;
    void QueryStoragePoolDisks(Welmo::Ref<PoolDiskInfos>& infos) override;
    void UpdateStoragePoolDisk(Kor::Pexa::Host::UpdateStoragePoolDiskSpec* spec) override;

private:
    const Welmo::Ref<PexaSystemProvider> _provider;
    const Welmo::Ref<Welmo::System::WorkQueue> _diskTasks;
};

}  // namespace Hostsvc
