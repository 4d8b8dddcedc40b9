#include "provider/backend/disk_records.h"

#include <algorithm>

#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/switches.h"
#include "provider/backend/disk_names.h"

namespace Pexasvc {

using HostCtl::Pexa::PexaDiskRecord;
using KelmCtl::Pexa::PexaInfo;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

/// Returns true if this is the disk's canonical name, or "pexa:" followed by its storage uuid.
bool IsCalled(const PexaDiskRecord& record, const std::string& name) {
    if (name.empty()) return false;
    const std::string uuid = ExtractPexaDiskUuid(name);
    return uuid.empty() ? record.name == name : record.pexaUuid == uuid;
}

}  // namespace

DiskRecordList ReadDiskRecords(const PexaInfo& info, const std::vector<std::string>& names) {
    // Lost disks have no name, so the kernel can't look them up. Read all disks and select.
    DiskRecordList records;
    info.GetInfoDisk().QueryDisks({}, records, true);
    if (names.empty()) return records;
    std::erase_if(records, [&](const PexaDiskRecord& record) {
        return std::ranges::none_of(names, [&](const std::string& name) { return IsCalled(record, name); });
    });
    return records;
}

DiskRecordList ReadUsableDiskRecords(const PexaInfo& info, const std::vector<std::string>& names) {
    DiskRecordList records = ReadDiskRecords(info, names);
    if (PexaUtil::IsPexa2MultiTierVornelEnabled()) {
        std::erase_if(records,
                      [](const PexaDiskRecord& record) { return PexaUtil::IsDiskTypeMultiTierVDisk(record.diskType); });
    }
    return records;
}

std::string ReadStorageUuid(const PexaInfo& info, const std::string& name) {
    if (HasPexaDiskPrefix(name)) return ExtractPexaDiskUuid(name);
    const DiskRecordList records = ReadDiskRecords(info, {name});
    const PexaDiskRecord* record = FindDiskRecord(records, name);
    return record != nullptr ? record->pexaUuid : "";
}

DiskGroupList ReadDiskGroups(const PexaInfo& info, bool withLostCacheDisk) {
    DiskGroupList groups;
    info.GetInfoDisk().ListDiskGroups(groups, withLostCacheDisk);
    return groups;
}

const PexaDiskRecord* FindDiskRecord(const DiskRecordList& records, const std::string& name) {
    const auto found =
        std::ranges::find_if(records, [&](const PexaDiskRecord& record) { return IsCalled(record, name); });
    return found == records.end() ? nullptr : &*found;
}

}  // namespace Pexasvc
