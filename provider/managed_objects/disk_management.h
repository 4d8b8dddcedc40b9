// The managed object "ha-pexa-disk-management-system", as far as C++ answers for it.
#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/host_system/task_work.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

/// Scripts answer for the methods that aren't declared here. Any number of calls may run at once.
class PexaDiskManagementSystemImpl : public Kor::Host::PexaDiskManagementSystemSkeleton,
                                     public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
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

    /// The queue runs the disk tasks.
    PexaDiskManagementSystemImpl(const std::string& id, const Welmo::Ref<PexaSystemProvider>& provider,
                                 const Welmo::Ref<Welmo::System::WorkQueue>& diskTasks)
        : ManagedObjectImpl(id), _provider(provider), _diskTasks(diskTasks) {}

    // Each returns a task that runs, and throws when there is none: disk_tasks.cpp

    void TrimPexaDisks(Kor::Pexa::Host::TrimDiskSpec* spec, const OptionalText& trimOption,
                       Welmo::Ref<Ardel::MoRef>& task) override;
    void UnmountStoragePoolDisks(DeletionSpec* spec, const OptionalFlag& force, const OptionalText& evacuationReason,
                                 Welmo::Ref<Ardel::MoRef>& task) override;
    void UnmountStoragePoolDisksByName(Names* disks, const OptionalText& evacuationMode, const OptionalFlag& force,
                                       const OptionalText& evacuationReason, Welmo::Ref<Ardel::MoRef>& task) override;
    void RebuildDiskGroup(Kor::Pexa::Host::DecommissionMode* mode, const OptionalText& ssd, const OptionalText& uuid,
                          const OptionalText& trimOption, const OptionalText& evacuationReason,
                          Welmo::Ref<Ardel::MoRef>& task) override;

    // These answer at once: disk_management.cpp

    bool UpdateCapacityFlashStatusForDisks(Names* disks, bool enabled) override;
    /// Of the group of this cache disk, to the newest.
    void UpgradeFormatVersionForDiskMapping(const std::string& diskMapping) override;
    /// Of all objects of the cluster that have a name.
    void PexaQueryNamespaceUuids(Welmo::Ref<Names>& uuids) override;
    void QueryStoragePoolDisks(Welmo::Ref<PoolDiskInfos>& infos) override;
    void UpdateStoragePoolDisk(Kor::Pexa::Host::UpdateStoragePoolDiskSpec* spec) override;

private:
    const Welmo::Ref<PexaSystemProvider> _provider;
    const Welmo::Ref<Welmo::System::WorkQueue> _diskTasks;
};

}  // namespace Hostsvc
