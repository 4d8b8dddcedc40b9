// Converts the storage kernel's disk records to the objects that API callers get.
#pragma once

#include <string>

#include "provider/agent_connection/agent_disks.h"
#include "provider/backend/disk_records.h"
#include "types/kor/pexa/host/disks.h"

namespace Pexasvc {

/// Returns a placeholder for a disk that the host has lost.
Welmo::Ref<Kor::Host::ScsiDisk> MakeAbsentScsiDisk(const std::string& storageUuid, bool isSsd);
/// Returns a copy of the disk without its long properties, such as its descriptors, because callers don't need them.
Welmo::Ref<Kor::Host::ScsiDisk> TrimScsiDiskCopy(const Kor::Host::ScsiDisk& disk);
/// Creates the part of a disk's description that exists only if the storage product uses the disk.
Welmo::Ref<Kor::Pexa::Host::PexaDiskInfo> MakeDiskInfo(const std::string& storageUuid, int32_t formatVersion);
/// Replaces all operational states of the disk with this one.
void SetOperationalState(Kor::Host::ScsiDisk& disk, const char* state);

/// Returns a new object that describes the disk to API callers. Logs a warning and returns null if the host agent
/// doesn't report the disk. If a flash disk is tagged for capacity, its field `ssd` is false, unless
/// `keepCapacityFlashSsd` is true.
Welmo::Ref<Kor::Host::ScsiDisk> DescribeDisk(const HostCtl::Pexa::PexaDiskRecord& record, const HostDisks& hostDisks,
                                             bool keepCapacityFlashSsd);

// The next two functions return one result for each record, in the same order. They skip disks for which DescribeDisk()
// returns null.

/// Returns the states of a mapping's disks after an operation.
Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::DiskResult>> MarshalMappingDiskResults(const DiskRecordList& records,
                                                                                    const HostDisks& hostDisks);
/// Returns the states of disks, including their states in the storage pool.
Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::DiskResultEx>> MarshalHostCtlDiskResults(const DiskRecordList& records,
                                                                                      const HostDisks& hostDisks);

}  // namespace Pexasvc
