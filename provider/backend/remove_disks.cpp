#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/for_each_item.h"
#include "provider/backend/log_failure.h"
#include "provider/backend/mapping_rules.h"
#include "provider/backend/pexa_manager.h"
#include "provider/backend/timed_lock.h"

namespace Pexasvc {

using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::EqualSequentialProgress;
using HostCtl::Pexa::SequentialProgressStep;
using Kor::Pexa::Host::DiskMapping;
using Kor::Pexa::Host::DiskMapResult;
using Welmo::Ref;

namespace {

/// Calls `change`, which returns a fault or null, and returns its result. If the kernel throws an exception, logs it
/// with the message `failure`, and returns it as a fault.
template <class Change>
Ref<MethodFault> Try(const char* failure, const Change& change) {
    try {
        return change();
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, failure, e);
        return MapPexaCtlExceptionToFault(e);
    }
}

bool HasDiskMapping(const KelmCtl::Pexa::PexaInfo& info, const DiskMapping& mapping) {
    return LogFailure(Log(), "Failed to validate disk mapping: %1",
                      [&] { return IsExistingDiskMapping(mapping, ReadDiskGroups(info, false)); });
}

constexpr char kLostDisk[] = "Given PDL'd disk input (PEXA UUID: '%1')";
constexpr char kUnmountFailure[] = "Error unmounting PEXA disk mapping: %1";

Ref<MethodFault> MakeUnknownMapping(const DiskMapping& mapping) {
    const std::string description = DescribeDiskMapping(mapping);
    Log().Log(Welmo::LEVEL_INFO, "Failed to find disk mapping: %1", description);
    Ref<Ardel::Fault::InvalidArgument> fault(new Ardel::Fault::InvalidArgument);
    fault->invalidProperty = description;
    return fault;
}

}  // namespace

Ref<MethodFault> PexaManagerImpl::ChangeItem(const OperationItem& item, const std::string& disk, const char* failure,
                                             const ItemChange& change, const std::function<Ref<MethodFault>()>& check) {
    const EqualSequentialProgress progress{item.task, item.count};
    const SequentialProgressStep step(item.index, progress);
    PexaSynchronized guard(_changeLock, disk);
    return Try(failure, [&]() -> Ref<MethodFault> {
        // Read the uuid before `check` runs. If the disk is pulled after that, `check` notices it.
        const std::string uuid = ReadStorageUuid(*_info, disk);
        if (Ref<MethodFault> fault = check ? check() : nullptr) return fault;
        if (item.begin) {
            // This must be the last check, because the host may leave its cluster at any time. After that, the kernel
            // would remove the disk without evacuating its data.
            const std::string obstacle = item.begin(uuid);
            if (!obstacle.empty()) {
                Log().Log(Welmo::LEVEL_ERROR, "Disk %1 was not changed: %2", disk, obstacle);
                return MakeDiskReasonFault(disk, obstacle);
            }
        }
        const Welmo::OnExit end([&] {
            if (item.end) item.end();
        });
        return change(step);
    });
}

Ref<MethodFault> PexaManagerImpl::RemoveDisks(const std::string& disk, const std::string& mode,
                                              const OperationItem& item) {
    if (Ref<MethodFault> fault = CheckDiskName(disk)) return fault;
    return ChangeItem(item, disk, "Error removing PEXA disks: %1", [&](const SequentialProgressStep& step) {
        if (HasPexaDiskPrefix(disk)) {
            const std::string uuid = ExtractPexaDiskUuid(disk);
            Log().Log(Welmo::LEVEL_INFO, kLostDisk, uuid);
            _info->RemoveByUuid(uuid, step, mode, "User");
        } else {
            _info->GetInfoDisk().RemoveCapacityDisk(disk, mode, "User", step);
        }
        return nullptr;
    });
}

Ref<MethodFault> PexaManagerImpl::RemoveDiskMapping(DiskMapping* mapping, const std::string& mode,
                                                    const std::string& reason, const OperationItem& item) {
    if (mapping == nullptr) Ardel::ThrowInvalidArgument("mapping");
    const std::string cacheDisk = GetCanonicalName(mapping->ssd.Get());
    if (Ref<MethodFault> fault = CheckDiskName(cacheDisk)) return fault;
    if (HasPexaDiskPrefix(cacheDisk)) {
        return ChangeItem(item, cacheDisk, "Error removing PDL'd PEXA disk mapping: %1",
                          [&](const SequentialProgressStep& step) {
                              const std::string uuid = ExtractPexaDiskUuid(cacheDisk);
                              Log().Log(Welmo::LEVEL_INFO, kLostDisk, uuid);
                              _info->RemoveByUuid(uuid, step, mode, "");
                              return nullptr;
                          });
    }
    return ChangeItem(
        item, cacheDisk, "Error removing PEXA disk mapping: %1",
        [&](const SequentialProgressStep& step) {
            _info->GetInfoDisk().RemoveDiskGroup(cacheDisk, mode, reason.empty() ? "User" : reason, step);
            return nullptr;
        },
        [&]() -> Ref<MethodFault> {
            if (HasDiskMapping(*_info, *mapping)) return nullptr;
            const std::string description = DescribeDiskMapping(*mapping);
            Log().Log(Welmo::LEVEL_ERROR, "Failed to validate existing disk mapping: %1", description);
            return MakeDiskMappingNotFound(description);
        });
}

Ref<MethodFault> PexaManagerImpl::UnmountDiskMapping(DiskMapping* mapping, const std::string& mode,
                                                     const std::string& reason, const OperationItem& item) {
    if (mapping == nullptr) Ardel::ThrowInvalidArgument("mapping");
    const std::string cacheDisk = GetCanonicalName(mapping->ssd.Get());
    return ChangeItem(
        item, cacheDisk, kUnmountFailure,
        [&](const SequentialProgressStep& step) {
            _info->UnmountDiskGroup(cacheDisk, mode, step, reason, false);
            return nullptr;
        },
        [&] { return HasDiskMapping(*_info, *mapping) ? nullptr : MakeUnknownMapping(*mapping); });
}

void PexaManagerImpl::UnmountDiskMappings(DiskMappings* mappings, const std::string& /*task*/,
                                          Ref<DiskMapResults>& results) {
    CheckMappingsGiven(mappings);
    Ref<DiskMapResults> unmounted(new DiskMapResults);
    PexaSynchronized guard(_changeLock);
    const Ref<MethodFault> failures = ForEachItem(*mappings, [&](DiskMapping* mapping, uint32_t) {
        Ref<MethodFault> fault = Try(kUnmountFailure, [&]() -> Ref<MethodFault> {
            if (!HasDiskMapping(*_info, *mapping)) return MakeUnknownMapping(*mapping);
            _info->UnmountDiskGroupByCacheName(GetCanonicalName(mapping->ssd.Get()), true);
            return nullptr;
        });
        Ref<DiskMapResult> result(new DiskMapResult);
        result->mapping = mapping;
        unmounted->push_back(result);
        return fault;
    });
    if (failures) failures->Raise();
    results = unmounted;
}

}  // namespace Pexasvc
