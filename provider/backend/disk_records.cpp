#include "provider/backend/disk_records.h"

#include <algorithm>

#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/switches.h"
#include "provider/backend/disk_names.h"

namespace Pexasvc {

using HostCtl::Pexa::PexaDiskRecord;
using KelmCtl::Pexa::PexaInfo;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

DiskRecordList ReadDiskRecords(const PexaInfo& info, const std::vector<std::string>& names) {
    DiskRecordList records;
    info.GetInfoDisk().QueryDisks(names, records, true);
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

DiskGroupList ReadDiskGroups(const PexaInfo& info) {
    DiskGroupList groups;
    info.GetInfoDisk().ListDiskGroups(groups, true);
    return groups;
}

const PexaDiskRecord* FindDiskRecord(const DiskRecordList& records, const std::string& name) {
    if (name.empty()) return nullptr;
    const std::string uuid = ExtractPexaDiskUuid(name);
    const auto found = std::find_if(records.begin(), records.end(), [&](const PexaDiskRecord& record) {
        return uuid.empty() ? record.name == name : record.pexaUuid == uuid;
    });
    return found == records.end() ? nullptr : &*found;
}

}  // namespace Pexasvc
