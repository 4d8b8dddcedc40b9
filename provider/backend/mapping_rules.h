// Checks disk mappings before their disks are changed. A disk mapping is a request's description of a disk group: a
// cache disk and its capacity disks.
#pragma once

#include <string>
#include <vector>

#include "platform/base_types/disks.h"
#include "platform/base_types/faults.h"
#include "provider/backend/disk_records.h"

namespace Pexasvc {

/// Returns the canonical names of the mapping's disks. The cache disk is the first. Omits disks without a name.
std::vector<std::string> GetDiskNames(const Kor::Pexa::Host::DiskMapping& mapping);
std::vector<std::string> GetCapacityDiskNames(const Kor::Pexa::Host::DiskMapping& mapping);

/// Throws InvalidArgument if `mappings` is null or contains null.
void CheckMappingsGiven(const Ardel::DataArray<Kor::Pexa::Host::DiskMapping>* mappings);
/// Logs `count`, the number of disks that were found, and throws InsufficientDisks with this message.
[[noreturn]] void ThrowInsufficientDisks(size_t count, const std::string& message);
/// Throws InsufficientDisks if the mappings contain fewer than two disks in total, and DuplicateDisks if a disk occurs
/// twice.
void CheckDiskUniqueness(const Ardel::DataArray<Kor::Pexa::Host::DiskMapping>& mappings);

/// Returns a fault if the mapping's disks can't form a disk group, otherwise null. `records` contains the records of
/// these disks.
[[nodiscard]] Welmo::Ref<Ardel::MethodFault> ValidateDiskMapping(const Kor::Pexa::Host::DiskMapping& mapping,
                                                                 const DiskRecordList& records);

/// Returns true if the disk group of this cache disk exists but isn't mounted. In that case, mount the group with its
/// data instead of formatting disks.
bool IsToBeRestamped(const std::string& cacheDisk, const DiskRecordList& records);

/// Returns true if there is a disk group with exactly the disks of this mapping.
bool IsExistingDiskMapping(const Kor::Pexa::Host::DiskMapping& mapping, const DiskGroupList& groups);

/// Describes the mapping for messages, for example "SSD: s1, Disks: h1, h2".
std::string DescribeDiskMapping(const Kor::Pexa::Host::DiskMapping& mapping);
/// Writes one line for each mapping to the log.
void LogDiskMappings(const Ardel::DataArray<Kor::Pexa::Host::DiskMapping>& mappings);

}  // namespace Pexasvc
