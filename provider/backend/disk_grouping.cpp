#include "provider/backend/disk_grouping.h"

#include <algorithm>

namespace Pexasvc {

using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;

namespace {

struct Candidate {
    DiskGroupPlan plan;
    size_t capacityCount = 0;  // includes the disks that are already in the group
};

/// Plans disk groups of one kind: all-flash if `isAllFlash` is true, otherwise hybrid. `newGroups` is the number of new
/// groups that were planned before. Sets `isExceeded` to true if there are capacity disks, but the host's limits don't
/// allow any of them to be used.
std::vector<DiskGroupPlan> FormGroups(const std::vector<std::string>& cacheDisks,
                                      const std::vector<std::string>& capacityDisks, bool isAllFlash,
                                      const DiskGroupList& existing, size_t newGroups, bool& isExceeded) {
    bool isLimited = false;
    std::vector<Candidate> candidates;
    for (const std::string& cacheDisk : cacheDisks) {
        if (existing.size() + newGroups + candidates.size() < kMaxDiskGroups) {
            candidates.push_back({{cacheDisk, {}}});
        } else {
            isLimited = true;
        }
    }
    if (candidates.empty()) {
        for (const DiskGroupRecord& group : existing) {
            if (group.allFlash != isAllFlash || group.excluded || group.cacheDiskName.empty()) continue;
            candidates.push_back({{group.cacheDiskName, {}}, group.capacityDisks.size()});
        }
    }

    // Sorted by size, because the smallest group gets the next disk. Among groups of the same size, the one that got a
    // disk most recently comes first.
    std::vector<Candidate*> bySize;
    const auto count = &Candidate::capacityCount;
    for (Candidate& candidate : candidates) {
        bySize.insert(std::ranges::upper_bound(bySize, candidate.capacityCount, {}, count), &candidate);
    }
    for (const std::string& capacityDisk : capacityDisks) {
        if (bySize.empty()) break;
        Candidate* next = bySize.front();
        if (next->capacityCount >= kMaxCapacityDisks) {
            isLimited = true;
            break;
        }
        next->plan.capacityDisks.push_back(capacityDisk);
        next->capacityCount++;
        bySize.erase(bySize.begin());
        bySize.insert(std::ranges::lower_bound(bySize, next->capacityCount, {}, count), next);
    }

    std::vector<DiskGroupPlan> plans;
    for (Candidate& candidate : candidates) {
        if (!candidate.plan.capacityDisks.empty()) plans.push_back(std::move(candidate.plan));
    }
    isExceeded = isLimited && plans.empty() && !capacityDisks.empty();
    return plans;
}

}  // namespace

GroupingPlan PlanDiskGroups(const DiskRecordList& disks, const DiskGroupList& existing) {
    std::vector<std::string> cacheDisks;
    std::vector<std::string> flashCapacityDisks;
    std::vector<std::string> hardDisks;
    for (const PexaDiskRecord& disk : disks) {
        (disk.capacityFlash ? flashCapacityDisks : disk.isSsd ? cacheDisks : hardDisks).push_back(disk.name);
    }

    GroupingPlan plan;
    plan.groups = FormGroups(cacheDisks, flashCapacityDisks, true, existing, 0, plan.isAllFlashExceeded);
    size_t newGroups = 0;
    for (const DiskGroupPlan& group : plan.groups) newGroups += std::erase(cacheDisks, group.cacheDisk);
    std::ranges::move(FormGroups(cacheDisks, hardDisks, false, existing, newGroups, plan.isHybridExceeded),
                      std::back_inserter(plan.groups));
    return plan;
}

std::vector<DiskGroupPlan> FindReturnedGroups(const DiskRecordList& disks, const DiskGroupList& existing) {
    std::vector<DiskGroupPlan> plans;
    for (const DiskGroupRecord& group : existing) {
        const PexaDiskRecord* cacheDisk = FindDiskRecord(disks, group.cacheDiskName);
        if (cacheDisk == nullptr || cacheDisk->reason != PexaDiskRecord::OFF) continue;
        DiskGroupPlan& plan = plans.emplace_back(DiskGroupPlan{group.cacheDiskName, {}});
        for (const DiskGroupRecord::CapacityEntry& entry : group.capacityDisks) {
            if (!entry.name.empty()) plan.capacityDisks.push_back(entry.name);
        }
    }
    return plans;
}

}  // namespace Pexasvc
