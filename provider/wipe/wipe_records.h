// What became of the last wipe of each disk.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/kernel_control/wipe_records.h"
#include "platform/runtime/locks.h"

namespace Hostsvc {

/// One record for each disk, kept in the host's configuration store. Those who change records do it one at a time;
/// anybody may read meanwhile. Operations throw PexaCtlException when the store fails, and have then changed nothing.
class WipeDiskInfoCache {
public:
    using Info = HostCtl::Pexa::WipeDiskInfo;
    using State = HostCtl::Pexa::WipeDiskState;
    /// The record itself, which a newer one of the same disk replaces. Read it with Get.
    using Record = std::shared_ptr<Info>;

    static WipeDiskInfoCache& GetInstance();

    /// Reads what is in the store: anew, or besides what this process has recorded.
    void Restore(bool isRepeated);
    bool IsRestored() const;
    /// The disk is being wiped from now on.
    Record AddOrUpdateWipeDiskInfo(const std::string& disk, bool isSanitize);
    /// The wipe has ended in this state.
    void End(const Record& record, State state);
    void SetProgress(const Record& record, uint8_t percentage, int64_t estimatedTime);

    Info Get(const Record& record) const;
    /// Null: the disk was never wiped.
    std::optional<Info> Find(const std::string& disk) const;
    size_t GetCount() const;
    /// Those of disks that are being wiped, by the disks' names.
    std::vector<Record> ListWiping() const;

private:
    mutable Welmo::System::MutexValue _lock;
    std::map<std::string, Record> _records GUARDED_BY(_lock);
    bool _isRestored GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
