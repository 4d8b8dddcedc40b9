/*
 * Checks the deduplication ratio on its own, and then the host's totals after sequences of changes
 * to one group with two disks. Each disk has a raw capacity of 100, so the raw total shows how
 * many disks are counted.
 */
#include "provider/capacity/disk_capacity.h"

#include <gtest/gtest.h>

namespace PexaCapacity {
namespace {

constexpr PEXAUUID kGroup{{1}};
constexpr PEXAUUID kFirstDisk{{2}};
constexpr PEXAUUID kSecondDisk{{3}};

enum Dedup { kNone, kDisk, kDiskGroup };

DiskCapacityCacheEntry MakeDisk(Dedup dedup, uint64_t transient, bool isHealthy = true, bool isEncrypted = false) {
    QuilmDiskEntryInfo disk;
    disk.isDiskDedup = dedup == kDisk;
    disk.isDiskGroupDedup = dedup == kDiskGroup;
    disk.isEncrypted = isEncrypted;
    disk.ssdUuid = kGroup;
    disk.capacity = 100;
    QuilmDiskHealthInfo health;
    health.isHealthy = isHealthy;
    QuilmDiskUsageInfo usage;
    // Both fields get the same value, so the result doesn't depend on which one the deduplication
    // mode selects.
    usage.diskTransientCapacityUsed = usage.dgTransientCapacityUsed = transient;
    return {disk, health, {}, usage};
}

QuilmDiskHealthInfo Health(bool isHealthy) {
    QuilmDiskHealthInfo health;
    health.isHealthy = isHealthy;
    return health;
}

TEST(DiskCapacity, LimitsTheDedupRatioToTheRangeFromOneToTen) {
    struct {
        uint64_t logicalUsed, physicalUsed, pendingWrite, reserved;
        double ratio;
    } const cases[] = {{500, 100, 0, 0, 5}, {2000, 100, 0, 0, 10}, {0, 100, 0, 0, 1},
                       {7, 0, 0, 0, 7},     {50, 100, 0, 0, 1},    {530, 130, 10, 20, 5}};
    for (const auto& [logicalUsed, physicalUsed, pendingWrite, reserved, ratio] : cases) {
        QuilmDiskStatusInfo status;
        // The disk's and the group's counters are equal, so both modes must give the same ratio.
        status.logicalCapacityUsed = status.dgLogicalCapacityUsed = logicalUsed;
        status.physDiskCapacityUsed = physicalUsed;
        status.pendingWrite = status.dgPendingWrite = pendingWrite;
        QuilmDiskUsageInfo usage;
        usage.physDiskCapacityReserved = reserved;
        EXPECT_EQ(ComputeDedupRatio(status, usage, false, true), ratio) << logicalUsed;
        EXPECT_EQ(ComputeDedupRatio(status, usage, true, false), ratio) << logicalUsed;
        EXPECT_EQ(ComputeDedupRatio(status, usage, false, false), 1);
    }
}

TEST(DiskCapacity, CountsTheTransientSpaceOfADedupGroupOnlyOnce) {
    DiskGroupCapacity host;
    host.AddGroup(kGroup, false, true);
    host.AddDisk(kFirstDisk, MakeDisk(kDiskGroup, 30));
    host.AddDisk(kSecondDisk, MakeDisk(kDiskGroup, 30));
    EXPECT_EQ(host.GetTotals().totalRawCapacity, 200U);
    EXPECT_EQ(host.GetTotals().totalTransientSpace, 30U);
    host.UpdateDisk(kFirstDisk, Health(false));
    // The first disk no longer counts, but the second is still healthy and reports the group's 30.
    EXPECT_EQ(host.GetTotals().totalTransientSpace, 30U);
    host.RemoveDisk(kSecondDisk);
    // The only disk left in the group is unhealthy, so nothing keeps the transient space.
    EXPECT_EQ(host.GetTotals().totalTransientSpace, 0U);
    EXPECT_EQ(host.GetTotals().totalRawCapacity, 0U);
}

TEST(DiskCapacity, IgnoresUnhealthyDisksAndUnencryptedDisksOfEncryptedClusters) {
    DiskGroupCapacity host;
    host.AddGroup(kGroup, true, true);
    host.AddDisk(kFirstDisk, MakeDisk(kNone, 30, true, true));
    host.AddDisk(kSecondDisk, MakeDisk(kNone, 30, false, false));
    // The disk is healthy now, but it isn't encrypted and the group's cluster is, so the raw total
    // stays at 100 instead of 200.
    host.UpdateDisk(kSecondDisk, Health(true));
    EXPECT_EQ(host.GetTotals().totalRawCapacity, 100U);
    EXPECT_EQ(host.GetTotals().totalTransientSpace, 30U);
    // While a group is unhealthy, changes of its disks must still be recorded.
    host.UpdateGroupHealth(kGroup, false);
    EXPECT_EQ(host.GetTotals().totalRawCapacity, 0U);
    // The host's total is already 0, so only the group's own total drops from 100 to 0 here.
    host.UpdateDisk(kFirstDisk, Health(false));
    host.UpdateGroupHealth(kGroup, true);
    // If the previous disk change had been skipped, the group would bring back its old 100.
    EXPECT_EQ(host.GetTotals().totalRawCapacity, 0U);
    host.UpdateDisk(kFirstDisk, Health(true));
    // The group stayed healthy this time, so the disk's 100 reaches the host at once.
    EXPECT_EQ(host.GetTotals().totalRawCapacity, 100U);
}

}  // namespace
}  // namespace PexaCapacity
