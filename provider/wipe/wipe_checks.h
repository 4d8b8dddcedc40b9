// Which disks may be erased.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/disk_sanitize.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

/// Message keys follow it.
inline constexpr const char* kWipeKeyPrefix = "orvanta.pexa.securewipe.";

/// Logs it, and throws a PexaFault with the message of this key and disk. The key is without the prefix.
[[noreturn]] void ThrowWipeDiskFault(const Welmo::Service::Logger& logger, const std::string& disk,
                                     const std::string& key);

/// The kernel calls the disk erased, by whomever, and it holds nothing new. Throws what the kernel throws.
bool IsErased(const std::string& disk);

/// Asks about several disks at once, and then about each as far as the answer needs it. Operations throw what the
/// kernel throws.
class WipeChecks {
public:
    /// Who asks. The rules are the same, in another order and number.
    enum class For { Wipe, PoolWipe, Status };
    /// What is said of the state of a disk that breaks a rule: what was recorded, nothing, or the question fails.
    enum class State { Recorded, None, Fault };
    struct Rule {
        const char* key;
        State state;
        bool (*isBroken)(WipeChecks& checks, const std::string& disk, const HostCtl::Pexa::PexaDiskRecord* record);
    };

    WipeChecks(const KelmCtl::Pexa::PexaInfo& kernel, const std::vector<std::string>& disks);

    /// The first rule that the disk breaks; null for none.
    const Rule* FindObstacle(const std::string& disk, For purpose);
    /// How the disk erases itself, if it was asked in FindObstacle.
    HostCtl::Storage::Lun::LunSanitizeSupport GetSupport() const { return _support; }

private:
    const KelmCtl::Pexa::PexaInfo& _kernel;
    std::vector<HostCtl::Pexa::PexaDiskRecord> _records;
    HostCtl::Storage::Lun::LunSanitizeSupport _support{};
};

}  // namespace Hostsvc
