#include "provider/backend/mapping_rules.h"

#include <algorithm>

#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
#include "provider/util/text.h"

namespace Pexasvc {

using Ardel::MethodFault;
using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;
using Kor::Pexa::Host::DiskMapping;
using Welmo::Ref;

namespace {

/// Adds a sentence that says which disks a disk group needs. `problem` is a sentence without its period.
std::string ExplainGroupNeeds(const std::string& problem) {
    return problem + ". A disk group needs a cache disk and at least one capacity disk.";
}

/// Sorts the names, and returns the first one that occurs twice. Returns null if all names are different.
const std::string* FindDuplicate(std::vector<std::string>& names) {
    std::ranges::sort(names);
    const auto found = std::ranges::adjacent_find(names);
    return found == names.end() ? nullptr : &*found;
}

Ref<MethodFault> CheckNames(const DiskMapping& mapping) {
    std::vector<std::string> names = GetDiskNames(mapping);
    if (names.empty()) {
        Log().Log(Welmo::LEVEL_ERROR, "Given invalid empty mapping");
        return Ardel::MakeFaultWithMsg<Kor::Fault::InsufficientDisks>(ExplainGroupNeeds("A disk mapping has no disks"));
    }
    Log().Log(Welmo::LEVEL_INFO, "Checking %1 disks for uniqueness", names.size());
    const std::string* duplicate = FindDuplicate(names);
    if (duplicate != nullptr) Log().Log(Welmo::LEVEL_ERROR, "Duplicate disks found in mapping: %1", *duplicate);
    Log().Log(Welmo::LEVEL_INFO, "Done checking disk uniqueness: %1", duplicate != nullptr ? "FAIL" : "OK");
    return duplicate != nullptr ? MakeDiskFault<Kor::Fault::DuplicateDisks>(*duplicate) : nullptr;
}

Ref<MethodFault> CheckDiskTypes(const DiskMapping& mapping) {
    const std::string cacheDisk = GetCanonicalName(mapping.ssd.Get());
    if (GetCapacityDiskNames(mapping).empty()) {
        Log().Log(Welmo::LEVEL_ERROR, "Error checking disk count: insufficient non-SSD disks in mapping");
        return Ardel::MakeFaultWithMsg<Kor::Fault::InsufficientDisks>(
            ExplainGroupNeeds("The disk mapping of cache disk " + cacheDisk + " has no capacity disk"));
    }
    const bool isValid = !cacheDisk.empty() && mapping.ssd->ssd;
    if (!isValid) {
        Log().Log(Welmo::LEVEL_ERROR, "Error with SSD: invalid SSD in mapping (disk is not an SSD): %1",
                  cacheDisk.empty() ? "<unset>" : cacheDisk);
    }
    Log().Log(Welmo::LEVEL_INFO, "Done checking disk types: %1", isValid ? "OK" : "FAIL");
    if (isValid) return nullptr;
    const Ref<Ardel::Fault::InvalidArgument> fault(new Ardel::Fault::InvalidArgument);
    fault->invalidProperty = "ssd: " + cacheDisk;
    return fault;
}

Ref<MethodFault> CheckRecords(const DiskMapping& mapping, const DiskRecordList& records) {
    for (const std::string& name : GetDiskNames(mapping)) {
        if (Ref<MethodFault> fault = CheckDiskName(name)) return fault;
        const PexaDiskRecord* record = FindDiskRecord(records, name);
        if (record == nullptr) {
            Log().Log(Welmo::LEVEL_ERROR, "Found unknown disk in mapping: %1", name);
            return MakeUnknownDiskFault(name);
        }
        if (record->state == PexaDiskRecord::IN_USE || record->state == PexaDiskRecord::ELIGIBLE) continue;
        if (Ref<MethodFault> fault = DiskReasonToFault(name, record->reason)) {
            Log().Log(Welmo::LEVEL_ERROR, "Found ineligible disk in mapping: %1", name);
            return fault;
        }
    }
    return nullptr;
}

}  // namespace

std::vector<std::string> GetCapacityDiskNames(const DiskMapping& mapping) {
    std::vector<std::string> names;
    if (!mapping.nonSsd) return names;
    for (const Kor::Host::ScsiDisk* disk : *mapping.nonSsd) names.push_back(GetCanonicalName(disk));
    std::erase(names, "");
    return names;
}

std::vector<std::string> GetDiskNames(const DiskMapping& mapping) {
    std::vector<std::string> names = GetCapacityDiskNames(mapping);
    const std::string cacheDisk = GetCanonicalName(mapping.ssd.Get());
    if (!cacheDisk.empty()) names.insert(names.begin(), cacheDisk);
    return names;
}

void CheckMappingsGiven(const Ardel::DataArray<DiskMapping>* mappings) {
    if (mappings == nullptr || std::ranges::count(*mappings, nullptr) != 0) Ardel::ThrowInvalidArgument("mapping");
}

void ThrowInsufficientDisks(size_t count, const std::string& message) {
    Log().Log(Welmo::LEVEL_ERROR, "Error checking disks (only found %1): insufficient disks in given mappings", count);
    Ardel::ThrowFaultWithMsg<Kor::Fault::InsufficientDisks>(message);
}

void CheckDiskUniqueness(const Ardel::DataArray<DiskMapping>& mappings) {
    std::vector<std::string> names;
    for (const DiskMapping* mapping : mappings) std::ranges::move(GetDiskNames(*mapping), std::back_inserter(names));
    if (names.size() < 2) {
        const std::string problem = names.empty() ? "The disk mappings name no disks"
                                                  : "Disk " + names.front() + " alone can't form a disk group";
        ThrowInsufficientDisks(names.size(), ExplainGroupNeeds(problem));
    }
    if (const std::string* duplicate = FindDuplicate(names)) ThrowDuplicateDisk(*duplicate);
}

Ref<MethodFault> ValidateDiskMapping(const DiskMapping& mapping, const DiskRecordList& records) {
    Ref<MethodFault> fault = CheckNames(mapping);
    if (!fault) fault = CheckDiskTypes(mapping);
    if (!fault) {
        fault = CheckRecords(mapping, records);
        Log().Log(Welmo::LEVEL_INFO, "Done checking for ineligible disks: %1", fault ? "FAIL" : "OK");
    }
    return fault;
}

bool IsToBeRestamped(const std::string& cacheDisk, const DiskRecordList& records) {
    if (HasPexaDiskPrefix(cacheDisk)) return true;
    const PexaDiskRecord* record = FindDiskRecord(records, cacheDisk);
    return record != nullptr && record->reason == PexaDiskRecord::OFF;
}

bool IsExistingDiskMapping(const DiskMapping& mapping, const DiskGroupList& groups) {
    std::vector<std::string> names = GetCapacityDiskNames(mapping);
    if (names.empty()) return false;
    std::ranges::sort(names);
    const std::string cacheDisk = GetCanonicalName(mapping.ssd.Get());
    return std::ranges::any_of(groups, [&](const DiskGroupRecord& group) {
        if (cacheDisk.empty() || group.cacheDiskName != cacheDisk) return false;
        std::vector<std::string> members;
        std::ranges::transform(group.capacityDisks, std::back_inserter(members), [](const auto& entry) {
            return entry.name.empty() ? MakePexaDiskName(entry.pexaUuid) : entry.name;
        });
        std::ranges::sort(members);
        return members == names;
    });
}

std::string DescribeDiskMapping(const DiskMapping& mapping) {
    return "SSD: " + GetCanonicalName(mapping.ssd.Get()) +
           ", Disks: " + Hostsvc::JoinNames(GetCapacityDiskNames(mapping));
}

void LogDiskMappings(const Ardel::DataArray<DiskMapping>& mappings) {
    size_t index = 0;
    for (const DiskMapping* mapping : mappings) {
        Log().Log(Welmo::LEVEL_INFO, "%1: Mapping[%2]: { SSD: %3, MDs: %4 }", "LogDiskMappings", index++,
                  GetCanonicalName(mapping->ssd.Get()), Hostsvc::JoinNames(GetCapacityDiskNames(*mapping)));
    }
}

}  // namespace Pexasvc
