// Controls disks that can erase themselves, which is called sanitizing.
#pragma once

#include <cstdint>
#include <string>

namespace HostCtl::Storage::Lun {

enum LunSanitizeReturnStatus : int32_t {
    SANITIZE_NOT_SUPPORTED = 1,
    SANITIZE_IN_PROGRESS = 2,
    SANITIZE_NOT_IN_PROGRESS = 3,
    SANITIZE_BUSY = 4,  // the storage product uses the disk
    SANITIZE_SUCCESS = 5,
    SANITIZE_FAILED = 6,
    SANITIZE_NO_DISK = 7,
};

enum LunSanitizeSupport : int32_t { SUPPORT_UNDETERMINED = 0, SUPPORTED = 1, NOT_SUPPORTED = 2 };

struct LunSanitizeProgress {
    int64_t estimatedTime = -1;  // remaining time in seconds
    uint8_t percentage = 0;
};

}  // namespace HostCtl::Storage::Lun

namespace KelmCtl::Storage {

/// Starts, monitors and aborts the sanitizing of disks. Each function returns a status. A disk continues to erase
/// itself even if the process that started it exits.
namespace DiskLunApi {

using HostCtl::Storage::Lun::LunSanitizeReturnStatus;

LunSanitizeReturnStatus GetSanitizeSupport(const std::string& disk, HostCtl::Storage::Lun::LunSanitizeSupport& support);
LunSanitizeReturnStatus IssueSanitizeRequest(const std::string& disk);
/// Reports the progress or result of the disk's last erasure, even if the storage kernel erased it instead of the disk
/// itself. A successful result is reported until the disk is claimed or erased again.
LunSanitizeReturnStatus GetSanitizeProgress(const std::string& disk,
                                            HostCtl::Storage::Lun::LunSanitizeProgress& progress);
LunSanitizeReturnStatus AbortSanitize(const std::string& disk);

const char* LunSanitizeReturnStatusToString(LunSanitizeReturnStatus status);

}  // namespace DiskLunApi

}  // namespace KelmCtl::Storage
