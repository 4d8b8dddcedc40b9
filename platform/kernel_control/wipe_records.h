// What the host remembers of the last time that each disk was erased.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace HostCtl::Pexa {

enum class WipeDiskState : int32_t { Wiping = 0, Success = 1, Failure = 2 };

struct WipeDiskInfo {
    /// Also in the store, which comes first: when it refuses, the record stays as it was. Throws PexaCtlException.
    void SetWipeStateAndTime(WipeDiskState newState, const std::string& time);

    std::string diskName{};
    WipeDiskState state = WipeDiskState::Wiping;
    std::string startTime{};
    std::string completionTime{};
    bool isSanitize = false;  // the disk erases itself; else the storage kernel does
    uint8_t percentage = 0;
    int64_t estimatedTime = -1;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa::PexaUtil {

/// Replaces the disk's record, and with it what the disk says of its last erasing. When it throws, both are as before.
void AddOrUpdateWipeDiskInfoToSettingStore(const HostCtl::Pexa::WipeDiskInfo& info);
/// Adds a record for each disk that has one in the store.
void RestoreWipeDiskInfosFromSettingStore(std::map<std::string, std::shared_ptr<HostCtl::Pexa::WipeDiskInfo>>& infos);

}  // namespace KelmCtl::Pexa::PexaUtil
