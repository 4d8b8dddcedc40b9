#include "provider/backend/disk_results.h"

#include "platform/base_types/tasks.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"

namespace Pexasvc {

using HostCtl::Pexa::PexaDiskRecord;
using Kor::Host::ScsiDisk;
using Kor::Host::ScsiLun;
using Kor::Pexa::Host::DiskResult;
using Kor::Pexa::Host::DiskResultEx;
using Welmo::Ref;

namespace {

const char* DescribeState(int32_t state) {
    if (state == PexaDiskRecord::IN_USE) return DiskResult::STATE_INUSE;
    return state == PexaDiskRecord::ELIGIBLE ? DiskResult::STATE_ELIGIBLE : DiskResult::STATE_INELIGIBLE;
}

template <class Result>
Ref<Ardel::DataArray<Result>> MarshalDiskResults(const DiskRecordList& records, const HostDisks& hostDisks,
                                                 bool keepCapacityFlashSsd,
                                                 void (*complete)(const PexaDiskRecord& record, Result& result)) {
    Ref<Ardel::DataArray<Result>> results(new Ardel::DataArray<Result>);
    for (const PexaDiskRecord& record : records) {
        const Ref<ScsiDisk> disk = DescribeDisk(record, hostDisks, keepCapacityFlashSsd);
        if (!disk) continue;
        Ref<Result> result(new Result);
        result->disk = disk;
        result->state = DescribeState(record.state);
        result->pexaUuid = record.pexaUuid;
        result->error = DiskReasonToFault(record.name, record.reason);
        complete(record, *result);
        results->push_back(result);
    }
    return results;
}

}  // namespace

Ref<ScsiDisk> MakeAbsentScsiDisk(const std::string& storageUuid, bool isSsd) {
    Ref<ScsiDisk> disk(new ScsiDisk);
    disk->deviceName = "unknown";
    disk->deviceType = "unknown";
    disk->uuid = storageUuid;
    disk->canonicalName = MakePexaDiskName(storageUuid);
    disk->displayName = "Absent pexa Disk (pexa UUID:" + storageUuid + ")";
    disk->lunType = ScsiLun::SCSILUNTYPE_UNKNOWN;
    SetOperationalState(*disk, ScsiLun::STATE_ERROR);
    disk->capacity = new Kor::Host::DiskDimensions::Lba;
    disk->ssd = isSsd;
    return disk;
}

Ref<ScsiDisk> TrimScsiDiskCopy(const ScsiDisk& disk) {
    Ref<ScsiDisk> copy(disk._Clone());
    copy->descriptors = nullptr;
    copy->durableName = nullptr;
    copy->alternateNames = nullptr;
    copy->standardInquiry = nullptr;
    return copy;
}

Ref<Kor::Pexa::Host::PexaDiskInfo> MakeDiskInfo(const std::string& storageUuid, int32_t formatVersion) {
    Ref<Kor::Pexa::Host::PexaDiskInfo> info(new Kor::Pexa::Host::PexaDiskInfo);
    info->pexaUuid = storageUuid;
    info->formatVersion = formatVersion;
    return info;
}

void SetOperationalState(ScsiDisk& disk, const char* state) {
    disk.operationalState = new Ardel::Array<std::string>{state};
}

Ref<ScsiDisk> DescribeDisk(const PexaDiskRecord& record, const HostDisks& hostDisks, bool keepCapacityFlashSsd) {
    Ref<ScsiDisk> disk;
    if (record.absent) {
        if (!record.pexaUuid.empty()) disk = MakeAbsentScsiDisk(record.pexaUuid, record.isSsd);
    } else if (const ScsiDisk* hostDisk = FindScsiDiskByName(record.name, hostDisks)) {
        disk = TrimScsiDiskCopy(*hostDisk);
    }
    if (!disk) {
        Log().Log(Welmo::LEVEL_WARNING, "%1: Failed to marshal disk: %2", "MarshalHostCtlDiskResults", record.name);
        return nullptr;
    }
    if (record.capacityFlash && !keepCapacityFlashSsd) disk->ssd = false;
    if (record.reason == PexaDiskRecord::OFF || record.reason2 == PexaDiskRecord::OFF) {
        SetOperationalState(*disk, ScsiLun::STATE_OFF);
    }
    if (record.state == PexaDiskRecord::IN_USE || record.state2 == PexaDiskRecord::IN_USE) {
        disk->pexaDiskInfo = MakeDiskInfo(record.pexaUuid, record.formatVersion);
    }
    return disk;
}

Ref<Ardel::DataArray<DiskResult>> MarshalMappingDiskResults(const DiskRecordList& records, const HostDisks& hostDisks) {
    return MarshalDiskResults<DiskResult>(records, hostDisks, false, [](const PexaDiskRecord&, DiskResult&) {});
}

Ref<Ardel::DataArray<DiskResultEx>> MarshalHostCtlDiskResults(const DiskRecordList& records,
                                                              const HostDisks& hostDisks) {
    return MarshalDiskResults<DiskResultEx>(
        records, hostDisks, true, [](const PexaDiskRecord& record, DiskResultEx& result) {
            result.pexaDirectTagged = record.pexaDirectTagged;
            result.storagePoolDiskState = std::string(DescribeState(record.state2));
            result.storagePoolDiskError = DiskReasonToFault(record.name, record.reason2);
            result.isCapacityFlash = record.capacityFlash;
        });
}

}  // namespace Pexasvc
