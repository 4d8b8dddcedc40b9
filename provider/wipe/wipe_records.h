#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/kernel_control/wipe_records.h"
#include "platform/runtime/locks.h"

namespace Hostsvc {

/// Keeps a record of each disk's last wipe. The records are also stored in the host's configuration store.
///
/// Only one thread at a time may change records, but other threads may read them meanwhile. If the store fails,
/// functions throw PexaCtlException and change nothing.
class WipeDiskInfoCache {
public:
    using Info = HostCtl::Pexa::WipeDiskInfo;
    using State = HostCtl::Pexa::WipeDiskState;
    /// Refers to the record of one wipe, even after a newer wipe of the same disk has replaced it in this cache. Use
    /// Get() to read the record.
    using Record = std::shared_ptr<Info>;

    static WipeDiskInfoCache& GetInstance();

    /// Reads the stored records. If `isRepeated` is true, they replace all records in memory. Otherwise they are added
    /// for disks that have no record in memory yet.
    void Restore(bool isRepeated);
    bool IsRestored() const;
    /// Records that a wipe of the disk starts now. `isSanitize` is true if the disk erases itself, and false if the
    /// kernel erases it. If the disk erases itself, the record is unconfirmed until Confirm() is called.
    Record AddOrUpdateWipeDiskInfo(const std::string& disk, bool isSanitize);
    /// Records that the disk has begun to erase itself. Does nothing if the record is already confirmed.
    void Confirm(const Record& record);
    /// Returns false if the wipe is unconfirmed. In that case, the disk may never have received the request, and may
    /// still report the result of an earlier wipe.
    static bool IsConfirmed(const Info& info);
    /// Records that the wipe has ended with this result.
    void End(const Record& record, State state);
    void SetProgress(const Record& record, uint8_t percentage, int64_t estimatedTime);

    Info Get(const Record& record) const;
    /// Returns the record of the disk's last wipe, or nullopt if the disk was never wiped.
    std::optional<Info> Find(const std::string& disk) const;
    size_t GetCount() const;
    /// Returns the records of all disks that are being erased, sorted by the names of the disks.
    std::vector<Record> ListWiping() const;

private:
    mutable Welmo::System::MutexValue _lock;
    std::map<std::string, Record> _records GUARDED_BY(_lock);
    bool _isRestored GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
