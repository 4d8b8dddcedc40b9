// What the storage kernel knows of the host's disks, as read last.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/locks.h"

namespace Pexasvc {

using DiskRecordList = std::vector<HostCtl::Pexa::PexaDiskRecord>;

/// Shared by all operations.
class DiskRecords {
public:
    explicit DiskRecords(const KelmCtl::Pexa::PexaInfo& info) : _info(info) {}

    /// All records, read anew when they are stale or `force` is set. Throws PexaCtlException; they are stale then.
    DiskRecordList Get(bool force = false);
    /// The next Get reads them anew.
    void Invalidate();

private:
    const KelmCtl::Pexa::PexaInfo& _info;
    Welmo::System::MutexValue _lock;
    DiskRecordList _records GUARDED_BY(_lock);
    bool _isValid GUARDED_BY(_lock) = false;
};

}  // namespace Pexasvc
