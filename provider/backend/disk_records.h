// What the storage kernel knows of the host's disks. Nothing is kept from one operation to the next: disks may be
// pulled, returned, tagged and claimed at any time, and whoever decides on them reads their records anew.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/pexa_info.h"

namespace Pexasvc {

using DiskRecordList = std::vector<HostCtl::Pexa::PexaDiskRecord>;
using DiskGroupList = std::vector<HostCtl::Pexa::DiskGroupRecord>;

// All of them throw PexaCtlException.

/// The disks of these names, lost ones too, or all disks when there are no names. Unknown names have no record.
DiskRecordList ReadDiskRecords(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& names = {});
/// The same without the disks that belong to another part of the product while its switch is on.
DiskRecordList ReadUsableDiskRecords(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& names = {});
/// Of the disk that callers name so; empty for one that the product doesn't use.
std::string ReadStorageUuid(const KelmCtl::Pexa::PexaInfo& info, const std::string& name);
DiskGroupList ReadDiskGroups(const KelmCtl::Pexa::PexaInfo& info);

/// By canonical name, or by "pexa:" and the storage uuid. Null when there is none.
const HostCtl::Pexa::PexaDiskRecord* FindDiskRecord(const DiskRecordList& records, const std::string& name);

}  // namespace Pexasvc
