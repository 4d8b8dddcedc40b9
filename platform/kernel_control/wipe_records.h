// The host's stored records of each disk's last erasure (wipe).
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace HostCtl::Pexa {

enum class WipeDiskState : int32_t { Wiping = 0, Success = 1, Failure = 2 };

struct WipeDiskInfo {
    /// Changes the state and the completion time, first in the stored record and then in this one. If the store refuses
    /// the change, throws PexaCtlException and leaves this record unchanged.
    void SetWipeStateAndTime(WipeDiskState newState, const std::string& time);

    std::string diskName{};
    WipeDiskState state = WipeDiskState::Wiping;
    std::string startTime{};
    std::string completionTime{};
    bool isSanitize = false;  // true if the disk erases itself, false if the storage kernel does it
    uint8_t percentage = 0;
    int64_t estimatedTime = -1;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa::PexaUtil {

/// Replaces the disk's stored record. If this fails, throws PexaCtlException and leaves the record unchanged.
void AddOrUpdateWipeDiskInfoToSettingStore(const HostCtl::Pexa::WipeDiskInfo& info);
/// Adds all stored records to `infos`, with the names of their disks as keys.
void RestoreWipeDiskInfosFromSettingStore(std::map<std::string, std::shared_ptr<HostCtl::Pexa::WipeDiskInfo>>& infos);

}  // namespace KelmCtl::Pexa::PexaUtil
