// Reads what the storage kernel knows about this host's disks. The results aren't cached: disks can be removed,
// returned, tagged and claimed at any time, so every operation must read the current records.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/pexa_info.h"

namespace Pexasvc {

using DiskRecordList = std::vector<HostCtl::Pexa::PexaDiskRecord>;
using DiskGroupList = std::vector<HostCtl::Pexa::DiskGroupRecord>;

// All functions whose names begin with "Read" throw PexaCtlException on failure.

/// Returns the records of the disks with these names, including lost disks. If `names` is empty, returns the records of
/// all disks. Skips unknown names.
DiskRecordList ReadDiskRecords(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& names = {});
/// Does the same as ReadDiskRecords(), but skips virtual multi-tier disks if the kernel's feature switch for them is
/// on, because another part of the product uses these disks.
DiskRecordList ReadUsableDiskRecords(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& names = {});
/// Returns the storage uuid of the disk with this name, or an empty string if the product doesn't use the disk.
std::string ReadStorageUuid(const KelmCtl::Pexa::PexaInfo& info, const std::string& name);
/// Returns all disk groups. If `withLostCacheDisk` is false, skips those whose cache disk is lost.
DiskGroupList ReadDiskGroups(const KelmCtl::Pexa::PexaInfo& info, bool withLostCacheDisk = true);

/// Finds a record by the disk's canonical name, or by "pexa:" followed by its storage uuid. Returns null if there is
/// none.
const HostCtl::Pexa::PexaDiskRecord* FindDiskRecord(const DiskRecordList& records, const std::string& name);

}  // namespace Pexasvc
