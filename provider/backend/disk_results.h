// Disks as callers of the API see them: the host agent's object, with what the storage kernel knows of it.
#pragma once

#include <string>

#include "provider/agent_connection/agent_disks.h"
#include "provider/backend/disk_records.h"
#include "types/kor/pexa/host/disks.h"

namespace Pexasvc {

/// Stands for a disk that the host has lost.
Welmo::Ref<Kor::Host::ScsiDisk> MakeAbsentScsiDisk(const std::string& storageUuid, bool isSsd);
/// A copy without the long properties that nobody needs here.
Welmo::Ref<Kor::Host::ScsiDisk> TrimScsiDiskCopy(const Kor::Host::ScsiDisk& disk);
/// What the product keeps on a disk that it uses.
Welmo::Ref<Kor::Pexa::Host::PexaDiskInfo> MakeDiskInfo(const std::string& storageUuid, int32_t formatVersion);
/// The disk has this one operational state.
void SetOperationalState(Kor::Host::ScsiDisk& disk, const char* state);

/// A new object for the disk; null, with a line in the log, when the host agent doesn't report it. A flash disk tagged
/// for capacity shows as no flash disk unless keepCapacityFlashSsd is set.
Welmo::Ref<Kor::Host::ScsiDisk> DescribeDisk(const HostCtl::Pexa::PexaDiskRecord& record, const HostDisks& hostDisks,
                                             bool keepCapacityFlashSsd);

// One result for each record whose disk can be described, in their order.

/// How an operation left the disks of one mapping.
Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::DiskResult>> MarshalMappingDiskResults(const DiskRecordList& records,
                                                                                    const HostDisks& hostDisks);
/// With what the storage pool says of them.
Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::DiskResultEx>> MarshalHostCtlDiskResults(const DiskRecordList& records,
                                                                                      const HostDisks& hostDisks);

}  // namespace Pexasvc
