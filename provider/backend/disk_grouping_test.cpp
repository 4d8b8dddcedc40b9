#include "provider/backend/disk_grouping.h"

#include <gtest/gtest.h>

namespace Pexasvc {
namespace {

using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;

/// Creates the records of disks with these names, for example "s1 h1 f1". The first letter is the kind of disk: s is a
/// flash disk, h a hard disk, and f a flash disk that is tagged for capacity.
DiskRecordList Disks(const std::string& names) {
    DiskRecordList disks;
    for (size_t begin = 0; begin < names.size();) {
        const size_t end = std::min(names.find(' ', begin), names.size());
        PexaDiskRecord& disk = disks.emplace_back();
        disk.name = names.substr(begin, end - begin);
        disk.isSsd = disk.name[0] != 'h';
        disk.capacityFlash = disk.name[0] == 'f';
        begin = end + 1;
    }
    return disks;
}

DiskGroupRecord Group(const std::string& cacheDisk, size_t capacityDisks, bool allFlash = false) {
    DiskGroupRecord group;
    group.cacheDiskName = cacheDisk;
    group.allFlash = allFlash;
    for (size_t i = 0; i < capacityDisks; i++) group.capacityDisks.push_back({cacheDisk + "-" + std::to_string(i), ""});
    return group;
}

std::string Describe(const std::vector<DiskGroupPlan>& groups) {
    std::string text;
    for (const DiskGroupPlan& group : groups) {
        text += (text.empty() ? "" : "; ") + group.cacheDisk + ":";
        for (const std::string& disk : group.capacityDisks) text += " " + disk;
    }
    return text;
}

TEST(PlanDiskGroups, PlansGroupsWithinTheHostsLimits) {
    const DiskGroupList fullHost(5, Group("x", 7));
    struct Case {
        const char* name;
        const char* disks;
        DiskGroupList existing;
        const char* groups;
        const char* exceeded = "";
    };
    for (const Case& c : {
             Case{"one group", "s1 h1 h2 h3", {}, "s1: h1 h2 h3"},
             Case{"all flash", "s1 f1 f2", {}, "s1: f1 f2"},
             Case{"each cache disk gets a capacity disk", "s1 s2 h1 h2", {}, "s1: h1; s2: h2"},
             Case{"among equal groups, the last one gets the next disk", "s1 s2 h1 h2 h3", {}, "s1: h1; s2: h2 h3"},
             Case{"all-flash groups get the first cache disk", "s1 s2 h1 f1", {}, "s1: f1; s2: h1"},
             Case{"no cache disk is left for hard disks", "s1 h1 f1", {}, "s1: f1"},
             Case{"an eighth capacity disk is left out", "s1 h1 h2 h3 h4 h5 h6 h7 h8", {}, "s1: h1 h2 h3 h4 h5 h6 h7"},
             Case{"a sixth group is not formed", "s1 s2 h1 h2", DiskGroupList(4, Group("x", 7)), "s1: h1 h2"},
             Case{"a sixth group is not formed if the fifth is new", "s1 s2 f1 h1", DiskGroupList(4, Group("x", 7)),
                  "s1: f1", "hybrid"},
             Case{"without a cache disk, existing groups are extended",
                  "h1 h2 h3",
                  {Group("x", 3), Group("y", 1)},
                  "y: h1 h2 h3"},
             Case{"an existing group gets no eighth capacity disk", "h1 h2", {Group("x", 6)}, "x: h1"},
             Case{"an all-flash group gets no hard disk", "h1", {Group("x", 3, true)}, ""},
             Case{"a cache disk is ignored if there are five groups", "s1 h1 h2", DiskGroupList(5, Group("x", 2)),
                  "x: h1; x: h2"},
             Case{"all hybrid groups are full", "h1", fullHost, "", "hybrid"},
             Case{"all all-flash groups are full", "s1 f1", DiskGroupList(5, Group("x", 7, true)), "", "allFlash"},
             Case{"no capacity disks", "s1 s2", fullHost, ""},
             Case{"no disks", "", {}, ""},
         }) {
        SCOPED_TRACE(c.name);
        const GroupingPlan plan = PlanDiskGroups(Disks(c.disks), c.existing);
        EXPECT_EQ(Describe(plan.groups), c.groups);
        EXPECT_STREQ(plan.isAllFlashExceeded ? "allFlash" : plan.isHybridExceeded ? "hybrid" : "", c.exceeded);
    }
}

TEST(PlanDiskGroups, SpreadsDisksEvenly) {
    const GroupingPlan plan = PlanDiskGroups(Disks("s1 s2 s3 s4 s5 s6 h1 h2 h3 h4 h5 h6 h7 h8 h9 h10 h11 h12"), {});
    std::map<std::string, size_t> sizes;
    for (const DiskGroupPlan& group : plan.groups) sizes[group.cacheDisk] = group.capacityDisks.size();
    EXPECT_EQ(sizes, (std::map<std::string, size_t>{{"s1", 3}, {"s2", 3}, {"s3", 2}, {"s4", 2}, {"s5", 2}}));
}

TEST(PlanDiskGroups, AddsNoDisksToUnmountedOrLostGroups) {
    DiskGroupRecord unmounted = Group("x", 1);
    unmounted.excluded = true;
    EXPECT_EQ(Describe(PlanDiskGroups(Disks("h1"), {unmounted, Group("", 1)}).groups), "");
}

TEST(FindReturnedGroups, FindsUnmountedGroupsOfTheGivenCacheDisks) {
    DiskRecordList disks = Disks("s1 s2 h1");
    disks[0].reason = PexaDiskRecord::OFF;
    DiskGroupList existing{Group("s1", 2), Group("s2", 1), Group("s3", 1)};
    existing[0].capacityDisks[1].name.clear();
    EXPECT_EQ(Describe(FindReturnedGroups(disks, existing)), "s1: s1-0");
}

}  // namespace
}  // namespace Pexasvc
