// Which disk groups to form out of the disks that are there.
#pragma once

#include <string>
#include <vector>

#include "provider/backend/disk_records.h"

namespace Pexasvc {

constexpr size_t kMaxDiskGroups = 5;
constexpr size_t kMaxCapacityDisks = 7;

/// Disks by their canonical names. The cache disk may be that of a group that exists.
struct DiskGroupPlan {
    std::string cacheDisk;
    std::vector<std::string> capacityDisks;
};

struct GroupingPlan {
    std::vector<DiskGroupPlan> groups;
    // Capacity disks were there, and the host's limits left no place for any of them.
    bool isAllFlashExceeded = false;
    bool isHybridExceeded = false;
};

/// Flash disks tagged for capacity get flash disks as their cache first, hard disks what is left of those. Without a
/// new cache disk they fill up groups of their kind. The least filled group is served first. A disk that finds no place
/// is left out. Pure; the disks are those that may be used.
GroupingPlan PlanDiskGroups(const DiskRecordList& disks, const DiskGroupList& existing);

/// The groups to take back: those that are unmounted, or whose cache disk was lost, and whose cache disk is among the
/// given disks. With their present disks only.
std::vector<DiskGroupPlan> FindReturnedGroups(const DiskRecordList& disks, const DiskGroupList& existing);

}  // namespace Pexasvc
