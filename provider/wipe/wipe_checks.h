// Checks whether disks can be erased.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/disk_sanitize.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

/// The beginning of all message keys about erasing disks.
inline constexpr const char* kWipeKeyPrefix = "orvanta.pexa.securewipe.";

/// Logs and throws a PexaFault. `key` selects its message, and doesn't include kWipeKeyPrefix. The message contains the
/// name of the disk.
[[noreturn]] void ThrowWipeDiskFault(const Welmo::Service::Logger& logger, const std::string& disk,
                                     const std::string& key);

/// Returns true if the disk was erased, no matter by which program, and hasn't been used since. Passes on the
/// exceptions of the kernel.
bool IsErased(const std::string& disk);

/// Checks whether disks can be erased. The constructor reads the records of all disks at once. FindObstacle() reads
/// more about a disk only if a rule needs it. All functions pass on the exceptions of the kernel.
class WipeChecks {
public:
    /// The operation for which a disk is checked. Each operation has its own list of rules.
    enum class Purpose { Wipe, PoolWipe, Status };
    /// What a status query shows for a disk that breaks a rule: the recorded state or no state. `Fault` means that the
    /// query fails.
    enum class ShownState { Recorded, None, Fault };
    /// A condition under which a disk can't be erased. `key` selects the message that explains it. `record` is null if
    /// the disk doesn't exist.
    struct Rule {
        const char* key;
        ShownState state;
        bool (*isBroken)(WipeChecks& checks, const std::string& disk, const HostCtl::Pexa::PexaDiskRecord* record);
    };

    WipeChecks(const KelmCtl::Pexa::PexaInfo& kernel, const std::vector<std::string>& disks);

    /// Returns the first rule that the disk breaks, or null if the disk can be erased.
    const Rule* FindObstacle(const std::string& disk, Purpose purpose);
    /// Returns whether the disk that was last passed to FindObstacle() can erase itself. The result is only valid if
    /// FindObstacle() returned null.
    HostCtl::Storage::Lun::LunSanitizeSupport GetSupport() const { return _support; }

private:
    const KelmCtl::Pexa::PexaInfo& _kernel;
    std::vector<HostCtl::Pexa::PexaDiskRecord> _records;
    HostCtl::Storage::Lun::LunSanitizeSupport _support{};
};

}  // namespace Hostsvc
