// Disks that erase themselves when they are asked to.
#pragma once

#include <cstdint>
#include <string>

namespace HostCtl::Storage::Lun {

enum LunSanitizeReturnStatus : int32_t {
    SANITIZE_NOT_SUPPORTED = 1,
    SANITIZE_RUNS = 2,
    SANITIZE_DOES_NOT_RUN = 3,
    SANITIZE_BUSY = 4,  // the product uses the disk
    SANITIZE_SUCCESS = 5,
    SANITIZE_FAILED = 6,
    SANITIZE_NO_DISK = 7,
};

enum LunSanitizeSupport : int32_t { SUPPORT_UNDETERMINED = 0, SUPPORTED = 1, NOT_SUPPORTED = 2 };

struct LunSanitizeProgress {
    int64_t estimatedTime = -1;  // seconds left
    uint8_t percentage = 0;
};

}  // namespace HostCtl::Storage::Lun

namespace KelmCtl::Storage {

/// Each answers a status. The erasing goes on without the process that began it.
namespace DiskLunApi {

using HostCtl::Storage::Lun::LunSanitizeReturnStatus;

LunSanitizeReturnStatus GetSanitizeSupport(const std::string& disk, HostCtl::Storage::Lun::LunSanitizeSupport& support);
LunSanitizeReturnStatus IssueSanitizeRequest(const std::string& disk);
/// Of the last erasing, also by the storage kernel; its success counts until the disk is claimed or has a new wipe
/// record.
LunSanitizeReturnStatus GetSanitizeProgress(const std::string& disk,
                                            HostCtl::Storage::Lun::LunSanitizeProgress& progress);
LunSanitizeReturnStatus AbortSanitize(const std::string& disk);

const char* LunSanitizeReturnStatusToString(LunSanitizeReturnStatus status);

}  // namespace DiskLunApi

}  // namespace KelmCtl::Storage
