#include "provider/backend/disk_grouping.h"

#include <algorithm>

namespace Pexasvc {

using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;

namespace {

struct Candidate {
    DiskGroupPlan plan;
    size_t capacityCount = 0;  // with the disks that the group has already
};

/// Groups of one kind, all-flash or hybrid.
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

    // The least filled one first. Of equals, the one that was served last goes on.
    std::vector<Candidate*> turns;
    const auto count = &Candidate::capacityCount;
    for (Candidate& candidate : candidates) {
        turns.insert(std::ranges::upper_bound(turns, candidate.capacityCount, {}, count), &candidate);
    }
    for (const std::string& capacityDisk : capacityDisks) {
        if (turns.empty()) break;
        Candidate* next = turns.front();
        if (next->capacityCount >= kMaxCapacityDisks) {
            isLimited = true;
            break;
        }
        next->plan.capacityDisks.push_back(capacityDisk);
        next->capacityCount++;
        turns.erase(turns.begin());
        turns.insert(std::ranges::lower_bound(turns, next->capacityCount, {}, count), next);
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
