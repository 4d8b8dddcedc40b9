#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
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

/// What the kernel refuses becomes the change's fault.
template <class Change>
Ref<MethodFault> Try(const char* failure, const Change& change) {
    try {
        return change();
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, failure, e);
        return MapPexaCtlExceptionToFault(e);
    }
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

void PexaManagerImpl::RemoveDisks(const std::string& disk, const std::string& mode, const std::string& task,
                                  uint32_t count, uint32_t index, Ref<MethodFault>& fault) {
    fault = CheckDiskName(disk);
    if (fault) return;
    const EqualSequentialProgress progress{task, count};
    const SequentialProgressStep step(index, progress);
    PexaSynchronized turn(_changeLock);
    fault = Try("Error removing PEXA disks: %1", [&]() -> Ref<MethodFault> {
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

void PexaManagerImpl::RemoveDiskMapping(DiskMapping* mapping, const std::string& mode, const std::string& reason,
                                        const std::string& task, uint32_t count, uint32_t index,
                                        Ref<MethodFault>& fault) {
    if (mapping == nullptr) Ardel::ThrowInvalidArgument("mapping");
    const std::string cacheDisk = GetCanonicalName(mapping->ssd.Get());
    fault = CheckDiskName(cacheDisk);
    if (fault) return;
    const EqualSequentialProgress progress{task, count};
    const SequentialProgressStep step(index, progress);
    PexaSynchronized turn(_changeLock);
    if (HasPexaDiskPrefix(cacheDisk)) {
        fault = Try("Error removing PDL'd PEXA disk mapping: %1", [&]() -> Ref<MethodFault> {
            const std::string uuid = ExtractPexaDiskUuid(cacheDisk);
            Log().Log(Welmo::LEVEL_INFO, kLostDisk, uuid);
            _info->RemoveByUuid(uuid, step, mode, "");
            return nullptr;
        });
        return;
    }
    fault = Try("Error removing PEXA disk mapping: %1", [&]() -> Ref<MethodFault> {
        if (!IsExistingDiskMapping(*mapping, ReadDiskGroups(*_info))) {
            const std::string description = DescribeDiskMapping(*mapping);
            Log().Log(Welmo::LEVEL_ERROR, "Failed to validate existing disk mapping: %1", description);
            return MakeDiskMappingNotFound(description);
        }
        _info->GetInfoDisk().RemoveDiskGroup(cacheDisk, mode, reason.empty() ? "User" : reason, step);
        return nullptr;
    });
}

void PexaManagerImpl::UnmountDiskMapping(DiskMapping* mapping, const std::string& mode, const std::string& task,
                                         uint32_t count, uint32_t index, const std::string& reason,
                                         Ref<MethodFault>& fault) {
    if (mapping == nullptr) Ardel::ThrowInvalidArgument("mapping");
    const EqualSequentialProgress progress{task, count};
    const SequentialProgressStep step(index, progress);
    PexaSynchronized turn(_changeLock);
    fault = Try(kUnmountFailure, [&]() -> Ref<MethodFault> {
        if (!IsExistingDiskMapping(*mapping, ReadDiskGroups(*_info))) return MakeUnknownMapping(*mapping);
        _info->UnmountDiskGroup(GetCanonicalName(mapping->ssd.Get()), mode, step, reason, false);
        return nullptr;
    });
}

void PexaManagerImpl::UnmountDiskMappings(DiskMappings* mappings, const std::string& /*task*/,
                                          Ref<DiskMapResults>& results) {
    CheckMappingsGiven(mappings);
    Ref<DiskMapResults> unmounted(new DiskMapResults);
    Ref<MethodFault> failures;
    PexaSynchronized turn(_changeLock);
    for (DiskMapping* mapping : *mappings) {
        const Ref<MethodFault> fault = Try(kUnmountFailure, [&]() -> Ref<MethodFault> {
            if (!IsExistingDiskMapping(*mapping, ReadDiskGroups(*_info))) return MakeUnknownMapping(*mapping);
            _info->UnmountDiskGroupByCacheName(GetCanonicalName(mapping->ssd.Get()), true);
            return nullptr;
        });
        AccumulateDiskOpFault(fault.Get(), failures);
        Ref<DiskMapResult> result(new DiskMapResult);
        result->mapping = mapping;
        unmounted->push_back(result);
    }
    if (failures) failures->Raise();
    results = unmounted;
}

}  // namespace Pexasvc
