// How fast data is synchronised, as the directory's status entries have it.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "platform/runtime/locks.h"

namespace PexaResync {

/// Bytes a second that are written to a disk group, or to a disk that stands alone.
struct WriteRates {
    uint64_t resync = 0;
    uint64_t total = 0;
};

/// `diskType` is that of the disk's entry; QUILM_TYPE_DISK stands for a group, by its cache disk. Failures are logged.
KELM_ReturnStatus ReadWriteRates(uint8_t diskType, const std::string& uuid, WriteRates& rates);

/// What the cluster manages, learned from one query to the next.
class ClusterBandwidth {
public:
    /// Of each group, a fifth of the highest rate that was ever seen counts.
    void UpdateDiskGroupResyncBandwidth(const std::string& diskGroup, uint64_t totalWriteRate);
    /// Moves a tenth of the way to the mean of all groups, and returns the new value; 0 for none.
    int64_t Smooth();

private:
    Welmo::System::MutexValue _lock;
    std::map<std::string, int64_t> _groups GUARDED_BY(_lock);
    int64_t _smoothed GUARDED_BY(_lock) = 0;
};

}  // namespace PexaResync
