// Reserves the disks of disk groups that are being rebuilt, and creates these groups again.
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/pexa_manager.h"
#include "provider/backend/timed_lock.h"

namespace Pexasvc {

using HostCtl::Pexa::EqualSequentialProgress;
using HostCtl::Pexa::PexaDiskRecord;
using Welmo::System::ScopedLock;

void PexaManagerImpl::ReserveDisks(const std::vector<std::string>& disks) {
    const ScopedLock guard(_reservedLock);
    _reserved.insert(disks.begin(), disks.end());
}

void PexaManagerImpl::ReleaseDisks(const std::vector<std::string>& disks) {
    const ScopedLock guard(_reservedLock);
    for (const std::string& disk : disks) {
        if (const auto found = _reserved.find(disk); found != _reserved.end()) _reserved.erase(found);
    }
}

bool PexaManagerImpl::IsReserved(const std::string& disk) const {
    const ScopedLock guard(_reservedLock);
    return _reserved.contains(disk);
}

void PexaManagerImpl::CheckNotReserved(const std::vector<std::string>& disks) const {
    for (const std::string& disk : disks) {
        if (!IsReserved(disk)) continue;
        Log().Log(Welmo::LEVEL_ERROR, "Disk %1 belongs to a disk group that is being rebuilt", disk);
        MakeDiskReasonFault(disk, "Disk " + disk + " belongs to a disk group that is being rebuilt")->Raise();
    }
}

std::vector<std::string> PexaManagerImpl::RecreateDiskGroup(const std::vector<std::string>& disks, uint8_t formatMode,
                                                            bool allowMissingDisks) {
    PexaSynchronized guard(_changeLock);
    try {
        const DiskRecordList records = ReadUsableDiskRecords(*_info, disks);
        std::vector<std::string> free;
        for (const std::string& disk : disks) {
            const PexaDiskRecord* record = FindDiskRecord(records, disk);
            if (record != nullptr && record->state == PexaDiskRecord::ELIGIBLE) {
                free.push_back(disk);
            } else {
                Log().Log(Welmo::LEVEL_WARNING, "Disk %1 is %2, so its disk group %3", disk,
                          record == nullptr ? "missing" : "in use",
                          allowMissingDisks ? "is created without it" : "can't be created yet");
            }
        }
        if (free.size() < disks.size() && !allowMissingDisks) return {};
        if (free.size() < 2 || free.front() != disks.front()) return {};
        const EqualSequentialProgress progress{"", 1};
        _info->FormatDiskGroup(free.front(), {free.begin() + 1, free.end()}, {0, progress}, formatMode);
        return free;
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Error formatting PEXA disks: %1", e);
        MapPexaCtlExceptionToFault(e)->Raise();
    }
}

}  // namespace Pexasvc
