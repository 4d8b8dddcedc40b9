#include <algorithm>

#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_grouping.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/disk_results.h"
#include "provider/backend/for_each_item.h"
#include "provider/backend/log_failure.h"
#include "provider/backend/mapping_rules.h"
#include "provider/backend/pexa_manager.h"
#include "provider/backend/timed_lock.h"
#include "provider/util/text.h"

namespace Pexasvc {

using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::EqualSequentialProgress;
using HostCtl::Pexa::PexaDiskRecord;
using Kor::Host::ScsiDisk;
using Kor::Pexa::Host::DiskMapping;
using Kor::Pexa::Host::DiskMapResult;
using Welmo::Ref;

namespace {

constexpr uint8_t kDefaultFormatMode = 2;

Ref<DiskMappings> MakeDiskMappings(const std::vector<DiskGroupPlan>& plans, const HostDisks& hostDisks) {
    Ref<DiskMappings> mappings(new DiskMappings);
    for (const DiskGroupPlan& plan : plans) {
        Ref<DiskMapping> mapping(new DiskMapping);
        mapping->ssd = TrimScsiDiskCopy(*FindScsiDiskByName(plan.cacheDisk, hostDisks));
        for (const std::string& name : plan.capacityDisks) {
            const ScsiDisk* hostDisk = FindScsiDiskByName(name, hostDisks);
            if (hostDisk == nullptr) continue;
            const Ref<ScsiDisk> disk = TrimScsiDiskCopy(*hostDisk);
            disk->ssd = false;  // capacity disks aren't marked as SSDs, even if they are flash disks
            mapping->GetNonSsd()->push_back(disk);
        }
        mappings->push_back(mapping);
    }
    LogDiskMappings(*mappings);
    return mappings;
}

void LogAllFlashGroups(const GroupingPlan& plan, const DiskRecordList& disks) {
    const auto isAllFlash = [&](const DiskGroupPlan& group) {
        return std::ranges::find(disks, group.capacityDisks.front(), &PexaDiskRecord::name)->isSsd;
    };
    const auto count = std::ranges::count_if(disks, &PexaDiskRecord::isSsd);
    if (std::ranges::none_of(disks, &PexaDiskRecord::capacityFlash)) return;
    Log().Log(Welmo::LEVEL_INFO, "Queried %1 All-Flash eligible disks to be added to PEXA", count);
    Log().Log(Welmo::LEVEL_INFO, "Computed %1 All-Flash mappings from the queried %2 disks for PEXA",
              std::ranges::count_if(plan.groups, isAllFlash), count);
}

/// Returns mappings for the disk groups to create or extend. Throws a fault if the host has reached its limits, so that
/// none of the disks can be used.
Ref<DiskMappings> PlanMappings(const DiskRecordList& disks, const DiskGroupList& groups, const HostDisks& hostDisks) {
    const GroupingPlan plan = PlanDiskGroups(disks, groups);
    LogAllFlashGroups(plan, disks);
    if (plan.groups.empty() && (plan.isAllFlashExceeded || plan.isHybridExceeded)) {
        MakePexaMessageFault(plan.isAllFlashExceeded ? "kor.quayd.pexaDiskOperation.allFlashExceed"
                                                     : "kor.quayd.pexaDiskOperation.hybridExceed")
            ->Raise();
    }
    return MakeDiskMappings(plan.groups, hostDisks);
}

const char* DescribeState(const PexaDiskRecord* record) {
    if (record == nullptr) return "unknown";
    if (record->state == PexaDiskRecord::ELIGIBLE) {
        return record->isSsd && !record->capacityFlash ? "a free flash disk" : "a free capacity disk";
    }
    const bool isInUse = record->state == PexaDiskRecord::IN_USE ||
                         record->reason == PexaDiskRecord::IN_USE_BY_DISK_GROUP ||
                         record->reason == PexaDiskRecord::IN_USE_BY_STORAGE_POOL;
    return isInUse ? "in use" : "ineligible";
}

/// Returns a message that explains why the disks with these names can't form or extend a disk group. `records` contains
/// the records of those that exist.
std::string ExplainInsufficientDisks(const std::vector<std::string>& names, const DiskRecordList& records) {
    if (names.empty()) return "No disks were given.";
    std::string states;
    for (const std::string& name : names) {
        states += (states.empty() ? "" : ", ") + name + " is " + DescribeState(FindDiskRecord(records, name));
    }
    return "These disks can't form or extend a disk group: " + states +
           ". A new disk group needs a free flash disk as its cache disk, and at least one free capacity disk.";
}

}  // namespace

PexaManagerImpl::DiskInventory PexaManagerImpl::ReadInventory(const HostDisks& hostDisks) {
    const auto isReported = [&](const std::string& name) { return FindScsiDiskByName(name, hostDisks) != nullptr; };
    PexaSynchronized guard(_changeLock);
    try {
        DiskInventory inventory{ReadUsableDiskRecords(*_info), ReadDiskGroups(*_info)};
        std::erase_if(inventory.disks, [&](const PexaDiskRecord& disk) { return !isReported(disk.name); });
        for (DiskGroupRecord& group : inventory.groups) {
            if (!isReported(group.cacheDiskName)) group.cacheDiskName.clear();
        }
        return inventory;
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to read the PEXA disks: %1", e);
        MapPexaCtlExceptionToFault(e)->Raise();
    }
}

void PexaManagerImpl::AddDisks(HostDisks* disks, const std::string& task, Ref<DiskMapResults>& results) {
    std::vector<std::string> names;
    if (disks != nullptr) std::ranges::transform(*disks, std::back_inserter(names), GetCanonicalName);
    std::erase(names, "");
    const auto repeated = std::ranges::adjacent_find(names);
    if (repeated != names.end()) ThrowDuplicateDisk(*repeated);

    const Ref<HostDisks> hostDisks = Util::GetDisksFromQuayd();
    const auto isNotGiven = [&](const PexaDiskRecord& disk) { return !std::ranges::count(names, disk.name); };
    const auto isTaken = [](const PexaDiskRecord& disk) { return disk.state != PexaDiskRecord::ELIGIBLE; };
    DiskInventory inventory = ReadInventory(*hostDisks);
    std::erase_if(inventory.disks, isNotGiven);
    const DiskRecordList given = inventory.disks;
    std::vector<std::string> unknown;
    std::ranges::copy_if(names, std::back_inserter(unknown),
                         [&](const std::string& name) { return FindDiskRecord(given, name) == nullptr; });
    if (!unknown.empty()) Log().Log(Welmo::LEVEL_WARNING, "Ignored unknown disks: %1", Hostsvc::JoinNames(unknown));
    const std::vector<DiskGroupPlan> returned = FindReturnedGroups(inventory.disks, inventory.groups);
    std::erase_if(inventory.disks, isTaken);

    Ref<DiskMapResults> added(new DiskMapResults);
    Ref<MethodFault> failures;
    const auto attempt = [&](const auto& step) {
        try {
            const Ref<DiskMapResults> done = step();
            for (DiskMapResult* result : *done) added->push_back(result);
        } catch (const MethodFault::Exception& e) {
            AccumulateDiskOpFault(e.GetFault(), failures);
        }
    };
    const auto taken = static_cast<uint32_t>(returned.size());
    if (!returned.empty()) {
        // Mount the returned groups first, so that new disks can be added to them. The number of new groups isn't known
        // yet, so the task's progress reserves one step for each new disk.
        const auto fresh = static_cast<uint32_t>(inventory.disks.size());
        attempt([&] {
            return InitializeDiskMappings(*MakeDiskMappings(returned, *hostDisks), kDefaultFormatMode,
                                          {task, taken + fresh}, 0, *hostDisks, &names);
        });
    }
    if (returned.empty() || !inventory.disks.empty()) {
        attempt([&] {
            if (!returned.empty()) {
                inventory = ReadInventory(*hostDisks);
                std::erase_if(inventory.disks, isNotGiven);
                std::erase_if(inventory.disks, isTaken);
                // Don't report an error if there is no group for the new disks, because the operation has also mounted
                // returned groups.
                if (PlanDiskGroups(inventory.disks, inventory.groups).groups.empty()) return Ref(new DiskMapResults);
            }
            const Ref<DiskMappings> mappings = PlanMappings(inventory.disks, inventory.groups, *hostDisks);
            Log().Log(Welmo::LEVEL_INFO, "Computed %1 mappings from the given %2 disks for PEXA",
                      taken + mappings->size(), names.size());
            if (mappings->empty()) ThrowInsufficientDisks(0, ExplainInsufficientDisks(names, given));
            const EqualSequentialProgress progress{task, taken + static_cast<uint32_t>(mappings->size())};
            return InitializeDiskMappings(*mappings, kDefaultFormatMode, progress, taken, *hostDisks, &names);
        });
    }
    if (failures) failures->Raise();
    results = added;
    Log().Log(Welmo::LEVEL_INFO, "DONE");
}

void PexaManagerImpl::AddEligibleDisks(const std::string& task) {
    const Ref<HostDisks> hostDisks = Util::GetDisksFromQuayd();
    DiskInventory inventory = ReadInventory(*hostDisks);
    std::erase_if(inventory.disks, [&](const PexaDiskRecord& disk) {
        return disk.state != PexaDiskRecord::ELIGIBLE || disk.reason != PexaDiskRecord::NONE || IsReserved(disk.name);
    });
    Log().Log(Welmo::LEVEL_INFO, "Queried %1 eligible disks to be added to PEXA", inventory.disks.size());
    const GroupingPlan plan = PlanDiskGroups(inventory.disks, inventory.groups);
    LogAllFlashGroups(plan, inventory.disks);
    Log().Log(Welmo::LEVEL_INFO, "Computed %1 mappings from the queried %2 disks for PEXA", plan.groups.size(),
              inventory.disks.size());
    if (plan.groups.empty()) return;
    std::vector<std::string> names;
    std::ranges::transform(inventory.disks, std::back_inserter(names), &PexaDiskRecord::name);
    const Ref<DiskMappings> mappings = MakeDiskMappings(plan.groups, *hostDisks);
    InitializeDiskMappings(*mappings, kDefaultFormatMode, {task, static_cast<uint32_t>(mappings->size())}, 0,
                           *hostDisks, &names);
}

void PexaManagerImpl::InitializeDisks(DiskMappings* mappings, const Welmo::Optional<uint8_t>& formatMode,
                                      const std::string& task, Ref<DiskMapResults>& results) {
    CheckMappingsGiven(mappings);
    const Ref<HostDisks> hostDisks = Util::GetDisksFromQuayd();
    {
        // Wait once until other changes to the disks have finished. If this takes too long, the whole operation fails
        // here, instead of waiting again for each mapping.
        PexaSynchronized guard(_changeLock);
    }
    results = InitializeDiskMappings(*mappings, formatMode.GetValueOr(kDefaultFormatMode),
                                     {task, static_cast<uint32_t>(mappings->size())}, 0, *hostDisks);
}

Ref<DiskMapResults> PexaManagerImpl::InitializeDiskMappings(const DiskMappings& mappings, uint8_t formatMode,
                                                            const EqualSequentialProgress& progress, uint32_t first,
                                                            const HostDisks& hostDisks,
                                                            const std::vector<std::string>* claimable) {
    CheckDiskUniqueness(mappings);
    Ref<DiskMapResults> results(new DiskMapResults);
    const Ref<MethodFault> failures = ForEachItem(mappings, [&](DiskMapping* mapping, uint32_t index) {
        Ref<MethodFault> fault = InitializeDiskMapping(*mapping, formatMode, progress, first + index, claimable);
        if (fault) return fault;
        Ref<DiskMapResult> result(new DiskMapResult);
        result->mapping = mapping;
        try {
            result->diskResults = MarshalMappingDiskResults(ReadDiskRecords(*_info, GetDiskNames(*mapping)), hostDisks);
        } catch (const std::exception& e) {
            Log().Log(Welmo::LEVEL_ERROR, "The disks were added, but their state could not be read: %1", e);
        }
        results->push_back(result);
        return fault;
    });
    if (failures) failures->Raise();
    return results;
}

Ref<MethodFault> PexaManagerImpl::InitializeDiskMapping(const DiskMapping& mapping, uint8_t formatMode,
                                                        const EqualSequentialProgress& progress, uint32_t index,
                                                        const std::vector<std::string>* claimable) {
    const std::string cacheDisk = GetCanonicalName(mapping.ssd.Get());
    try {
        PexaSynchronized guard(_changeLock, cacheDisk);
        // Check this while holding the lock. A rebuild first reserves its disks, and then needs the lock to delete
        // their group. So the check can't miss a rebuild.
        CheckNotReserved(GetDiskNames(mapping));
        const DiskRecordList records = ReadDiskRecords(*_info, GetDiskNames(mapping));
        if (Ref<MethodFault> fault = ValidateDiskMapping(mapping, records)) {
            Log().Log(Welmo::LEVEL_ERROR, "Given mapping is invalid: %1", &mapping);
            return fault;
        }
        const auto isNotClaimable = [&](const PexaDiskRecord& disk) {
            return disk.state == PexaDiskRecord::ELIGIBLE && !std::ranges::count(*claimable, disk.name);
        };
        if (claimable != nullptr && std::ranges::any_of(records, isNotClaimable)) {
            const std::string description = DescribeDiskMapping(mapping);
            Log().Log(Welmo::LEVEL_ERROR, "The disk group was removed in the meantime: %1", description);
            return MakeDiskMappingNotFound(description);
        }
        if (IsToBeRestamped(cacheDisk, records)) {
            RestampDiskGroup(cacheDisk, GetCapacityDiskNames(mapping), {progress.task, progress.count, index});
        } else if (claimable == nullptr || !IsExistingDiskMapping(mapping, ReadDiskGroups(*_info))) {
            // The condition above ensures that a returned group isn't formatted if another operation has mounted it in
            // the meantime.
            _info->FormatDiskGroup(cacheDisk, GetCapacityDiskNames(mapping), {index, progress}, formatMode);
        }
        return nullptr;
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Error formatting PEXA disks: %1", e);
        return MapPexaCtlExceptionToFault(e);
    } catch (const MethodFault::Exception& e) {
        return e.GetFault();
    }
}

void PexaManagerImpl::RestampDiskGroup(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks,
                                       const HostCtl::Pexa::RestampProgressInfo& progress) {
    Log().Log(Welmo::LEVEL_INFO, "Restamping disks %1", cacheDisk);
    if (HasPexaDiskPrefix(cacheDisk)) {
        const std::string uuid = ExtractPexaDiskUuid(cacheDisk);
        Log().Log(Welmo::LEVEL_INFO, "Given PDL'd disk input (PEXA UUID: '%1')", uuid);
        LogFailure(Log(), "Error restamping PDL'd PEXA disk mapping: %1",
                   [&] { _info->GetInfoDisk().RestampDiskGroupByUuid(uuid, progress); });
    } else {
        _info->GetInfoDisk().RestampDiskGroupMembers(cacheDisk, capacityDisks);
        _info->GetInfoDisk().RestampDiskGroup(cacheDisk, progress, false);
    }
}

}  // namespace Pexasvc
