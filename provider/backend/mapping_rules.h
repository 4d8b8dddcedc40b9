// What a disk mapping must fulfil before its disks are touched.
#pragma once

#include <string>
#include <vector>

#include "platform/base_types/disks.h"
#include "platform/base_types/faults.h"
#include "provider/backend/disk_records.h"

namespace Pexasvc {

/// The canonical names of a mapping's disks, the cache disk first. Disks without a name are left out.
std::vector<std::string> GetDiskNames(const Kor::Pexa::Host::DiskMapping& mapping);
std::vector<std::string> GetCapacityDiskNames(const Kor::Pexa::Host::DiskMapping& mapping);

/// Throws InvalidArgument when there is no list, or one with an empty place.
void CheckMappingsGiven(const Ardel::DataArray<Kor::Pexa::Host::DiskMapping>* mappings);
/// Logs that there are only `count` disks, and throws InsufficientDisks with this message.
[[noreturn]] void ThrowInsufficientDisks(size_t count, const std::string& message);
/// Throws InsufficientDisks when the mappings have fewer than two disks in all, DuplicateDisks when they share one.
void CheckDiskUniqueness(const Ardel::DataArray<Kor::Pexa::Host::DiskMapping>& mappings);

/// Why the mapping's disks must not be formatted; null when they may. The records are those of its disks.
[[nodiscard]] Welmo::Ref<Ardel::MethodFault> ValidateDiskMapping(const Kor::Pexa::Host::DiskMapping& mapping,
                                                                 const DiskRecordList& records);

/// Whether the mapping's group is to be taken back with its data, instead of being formatted.
bool IsToBeRestamped(const std::string& cacheDisk, const DiskRecordList& records);

/// Whether there is a disk group with exactly these disks.
bool IsExistingDiskMapping(const Kor::Pexa::Host::DiskMapping& mapping, const DiskGroupList& groups);

/// "SSD: s1, Disks: h1, h2"
std::string DescribeDiskMapping(const Kor::Pexa::Host::DiskMapping& mapping);
/// One line for each.
void LogDiskMappings(const Ardel::DataArray<Kor::Pexa::Host::DiskMapping>& mappings);

}  // namespace Pexasvc
