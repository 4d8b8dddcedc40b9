// Decides which disk groups to create from unused disks.
#pragma once

#include <string>
#include <vector>

#include "provider/backend/disk_records.h"

namespace Pexasvc {

constexpr size_t kMaxDiskGroups = 5;
constexpr size_t kMaxCapacityDisks = 7;

/// A disk group to create, to extend or to mount again. The disks are identified by their canonical names.
struct DiskGroupPlan {
    std::string cacheDisk;
    std::vector<std::string> capacityDisks;
};

struct GroupingPlan {
    std::vector<DiskGroupPlan> groups;
    // Each of these fields is true if there were capacity disks for this kind of group, but the host's limits didn't
    // allow any of them to be used.
    bool isAllFlashExceeded = false;
    bool isHybridExceeded = false;
};

/// Plans which disk groups to create or extend with these disks, without changing anything on the host. `disks` must
/// contain only disks that can be used.
///
/// Flash disks that are tagged for capacity form all-flash groups. Hard disks form hybrid groups, which get the cache
/// disks that are left. If there is no cache disk for a new group, the capacity disks are added to existing groups of
/// the same kind. Each disk is added to the smallest group. Disks that exceed the host's limits are left out.
GroupingPlan PlanDiskGroups(const DiskRecordList& disks, const DiskGroupList& existing);

/// Returns the disk groups that can be mounted again. These are groups that were unmounted or had lost their cache
/// disk, and whose cache disk is now in `disks`. Omits capacity disks that are still lost.
std::vector<DiskGroupPlan> FindReturnedGroups(const DiskRecordList& disks, const DiskGroupList& existing);

}  // namespace Pexasvc
