/*
 * Exercises the simulated host's disk functions on a made-up host with flash and hard disks. Most
 * tests are tables: each case gets a fresh host, a setup or action, and an expected text. Act()
 * runs the action and turns the outcome into that text, either the disk groups as printed by
 * Describe() or the kind of refusal with the disk's name. A case thus checks both the resulting
 * state and the error with one string comparison. Storage uuids are handed out in the order of
 * claiming, so the order of the setup calls matters where a table contains uuids.
 */
#include "platform/simulated_host/disks.h"

#include <gtest/gtest.h>

#include <functional>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/storage_pool.h"

namespace SimulatedHost {
namespace {

using HostCtl::Lib::Pexa::PexaExceptionHasPartition;
using HostCtl::Lib::Pexa::PexaExceptionIncompatibleDiskMapping;
using HostCtl::Lib::Pexa::PexaExceptionLastRemainingHDD;
using HostCtl::Lib::Pexa::PexaStorageException;

/// Returns a host with the flash disks s1 to s6 and the hard disks h1 to h9.
Host MakeHost() {
    // The default host supplies the other settings. Its disks are dropped so that the tests know
    // exactly which names exist.
    Host state = MakeDefaultHost();
    state.disks.clear();
    auto add = [&](char kind, int count) {
        for (int i = 1; i <= count; i++) {
            Disk& disk = state.disks.emplace_back();
            disk.name = kind + std::to_string(i);
            // Well above the limit of 5 GB, so a disk is refused for its size only if a test
            // shrinks it.
            disk.size = 100'000'000'000;
            disk.ssd = kind == 's';
        }
    };
    // Six flash disks and nine hard disks are enough to go beyond both limits: a sixth disk group,
    // and an eighth capacity disk in one group.
    add('s', 6);
    add('h', 9);
    return state;
}

// The name must exist, because the result of FindDisk() is dereferenced without a check for null.
// Removing the const is legal here since the caller passes a host that it can change. Lost disks
// are found as well.
Disk& Get(Host& state, const std::string& name) { return const_cast<Disk&>(*FindDisk(state, name)); }
// Like Get(), this needs an existing name. The uuid comes without the "pexa:" prefix that
// FindDisk() expects, so callers add it where they use the uuid as a name.
std::string Uuid(const Host& state, const std::string& name) { return FindDisk(state, name)->storageUuid; }

/// Describes the disk groups, for example as "s1: h1 h2- | s2: h3?". Here "-" means unmounted, "--" unmounted on
/// purpose, and "?" lost.
std::string Describe(const Host& state) {
    // The marks can be combined: a lost disk that was also unmounted on purpose becomes "h1?--". A
    // lost disk never gets the single "-", because "?" already implies that it isn't mounted.
    auto mark = [&](const std::string& name) {
        const Disk& disk = *FindDisk(state, name);
        return name + (disk.present ? "" : "?") +
               (disk.heldUnmounted              ? "--"
                : disk.mounted || !disk.present ? ""
                                                : "-");
    };
    std::string text;
    for (const DiskGroup& group : state.groups) {
        // The separator is added only if a group was already written, so a host without disk
        // groups yields an empty text. Groups and capacity disks keep the order in which the state
        // stores them.
        text += (text.empty() ? "" : " | ") + mark(group.cacheDisk) + ":";
        for (const std::string& name : group.capacityDisks) text += " " + mark(name);
    }
    return text;
}

/// Performs the action. Returns a description of the disk groups afterwards or, if the action throws, the kind of the
/// exception and the name of its disk.
std::string Act(Host& state, const std::function<void(Host&)>& action) {
    // The handlers for the specific exceptions must stay above the one for PexaStorageException,
    // which would otherwise catch them first and turn "partitions h2" into "refused h2". An
    // exception that none of the handlers matches leaves this function and fails the test.
    try {
        action(state);
        // A successful action must also leave a consistent state. This finds damage that the text
        // of Describe() doesn't show, such as in disks outside the disk groups.
        CheckState(state);
        return Describe(state);
    } catch (const PexaExceptionHasPartition& e) {
        return "partitions " + e.GetDiskName();
    } catch (const PexaExceptionLastRemainingHDD& e) {
        return "last " + e.GetDiskName();
    } catch (const PexaExceptionIncompatibleDiskMapping& e) {
        return "incompatible " + e.GetDiskName();
    } catch (const PexaStorageException& e) {
        return "refused " + e.GetDiskName();
    }
}

// Checks the two pairs of state and reason in a disk's record. In the first pair, state 1 is a
// free disk, 2 an ineligible one and 0 a claimed one, which has reason 6 while it is unmounted or
// lost. The second pair equals the first for unclaimed disks, but is 2 and 9 for claimed ones,
// mounted or not.
TEST(SimulatedDisks, ReportStateAndReason) {
    struct Case {
        const char* name;
        std::function<void(Host&)> change;
        int state, reason, state2, reason2;
    };
    auto claim = [](Host& state) { FormatGroup(state, "s1", {"h1", "h2"}); };
    // The two size cases enclose the limit: 4'999'999'999 bytes gives reason 5, while exactly
    // 5'000'000'000 bytes is still eligible. The USB case also sets 4K sectors, to show that
    // reason 3 wins over reason 8.
    for (const Case& c : {
             Case{"free", [](Host&) {}, 1, 0, 1, 0},
             Case{"usb is reported before other reasons",
                  [](Host& s) { Get(s, "h1").usb = Get(s, "h1").sector4k = true; }, 2, 3, 2, 3},
             Case{"not local", [](Host& s) { Get(s, "h1").local = false; }, 2, 1, 2, 1},
             Case{"partitions", [](Host& s) { Get(s, "h1").partitions = true; }, 2, 2, 2, 2},
             Case{"under 5 GB", [](Host& s) { Get(s, "h1").size = 4'999'999'999; }, 2, 5, 2, 5},
             Case{"5 GB", [](Host& s) { Get(s, "h1").size = 5'000'000'000; }, 1, 0, 1, 0},
             Case{"4K sectors", [](Host& s) { Get(s, "h1").sector4k = true; }, 2, 8, 2, 8},
             Case{"in a group", claim, 0, 0, 2, 9},
             Case{"unmounted", [&](Host& s) { claim(s), UnmountGroup(s, "s1"); }, 0, 6, 2, 9},
             Case{"lost", [&](Host& s) { claim(s), PullDisk(s, "h1"); }, 0, 6, 2, 9},
             Case{"lost and returned", [&](Host& s) { claim(s), PullDisk(s, "h1"), ReturnDisk(s, "h1"); }, 0, 6, 2, 9},
             Case{"restamped",
                  [&](Host& s) { claim(s), PullDisk(s, "h1"), ReturnDisk(s, "h1"), RestampGroup(s, "s1"); }, 0, 0, 2,
                  9},
         }) {
        SCOPED_TRACE(c.name);
        Host state = MakeHost();
        c.change(state);
        const Disk& disk = Get(state, "h1");
        const auto record = DescribeDisk(disk);
        EXPECT_EQ(record.state, c.state);
        EXPECT_EQ(record.reason, c.reason);
        EXPECT_EQ(record.state2, c.state2);
        EXPECT_EQ(record.reason2, c.reason2);
        // A lost disk is reported without a name and can be recognized only by its uuid.
        EXPECT_EQ(record.name, disk.present ? "h1" : "");
        EXPECT_EQ(record.absent, !disk.present);
        // Only state 0 comes with a uuid, so a free or ineligible disk must not report one.
        EXPECT_EQ(record.pexaUuid.empty(), record.state != 0);
    }
}

// Act() reduces an exception to its kind and disk, so this test catches the exception itself to
// compare the whole message. AddToPool() is used because it claims a single disk without needing a
// cache disk.
TEST(SimulatedDisks, ExplainWhyTheyCannotBeClaimed) {
    struct Case {
        std::function<void(Disk&)> change;
        const char* message;
    };
    for (const Case& c : {
             Case{[](Disk& disk) { disk.usb = true; }, "Disk h1 is a USB disk"},
             Case{[](Disk& disk) { disk.local = false; }, "Disk h1 isn't a local disk"},
             Case{[](Disk& disk) { disk.partitions = true; }, "Disk h1 has partitions"},
             Case{[](Disk& disk) { disk.size = 1; }, "Disk h1 is smaller than 5 GB"},
             Case{[](Disk& disk) { disk.sector4k = true; }, "Disk h1 has sectors of 4 KB, which aren't supported"},
         }) {
        Host state = MakeHost();
        c.change(Get(state, "h1"));
        try {
            AddToPool(state, "h1");
            // Reached only if the disk was claimed. The failure is recorded, but the loop goes on
            // with the other cases.
            ADD_FAILURE() << "Claimed although: " << c.message;
        } catch (const PexaStorageException& e) {
            EXPECT_EQ(e.GetMessage(), c.message);
        }
    }
}

// Covers which disks can form a group, and which disk is blamed if they can't. The expected name
// is the one the caller passed, so a disk that is given by its uuid is also refused by its uuid.
TEST(SimulatedDisks, FormOnlyValidDiskGroups) {
    struct Case {
        const char* name;
        std::function<void(Host&)> before;
        const char* cacheDisk;
        std::vector<std::string> capacityDisks;
        const char* result;
    };
    auto none = [](Host&) {};
    auto group = [](Host& s) { FormatGroup(s, "s1", {"h1"}); };
    // The uuid d0000002 belongs to h1: the setup claims s1 first and h1 second. In the case with
    // eight capacity disks, the group already has h1, so h2 to h7 fill it up to seven and h8 is
    // the one refused. In a mixed list such as h1 and s2, the disk that differs from the earlier
    // ones is named.
    for (const Case& c : {
             Case{"hybrid", none, "s1", {"h1", "h2"}, "s1: h1 h2"},
             Case{"all flash", none, "s1", {"s2", "s3"}, "s1: s2 s3"},
             Case{"more capacity disks", group, "s1", {"h3", "h2"}, "s1: h1 h3 h2"},
             Case{"second group", group, "s2", {"h2"}, "s1: h1 | s2: h2"},
             Case{"unknown cache disk", none, "x1", {"h1"}, "refused x1"},
             Case{"unknown capacity disk", none, "s1", {"h1", "x1"}, "refused x1"},
             Case{"lost", [](Host& s) { PullDisk(s, "h1"); }, "s1", {"h1"}, "refused h1"},
             Case{"claimed", group, "s2", {"h1"}, "refused h1"},
             Case{"claimed disk, given by its uuid",
                  group,
                  "s2",
                  {"pexa:d0000002-0000-0000-0000-000000000001"},
                  "refused pexa:d0000002-0000-0000-0000-000000000001"},
             Case{"given twice", none, "s1", {"h1", "h1"}, "refused h1"},
             Case{"cache disk as its own capacity disk", none, "s1", {"s1"}, "refused s1"},
             Case{"capacity disk as cache disk",
                  [](Host& s) { FormatGroup(s, "s1", {"s2"}); },
                  "s2",
                  {"s3"},
                  "refused s2"},
             Case{"cache disk not flash", none, "h1", {"h2"}, "refused h1"},
             Case{"no capacity disk", none, "s1", {}, "refused s1"},
             Case{"seven capacity disks",
                  none,
                  "s1",
                  {"h1", "h2", "h3", "h4", "h5", "h6", "h7"},
                  "s1: h1 h2 h3 h4 h5 h6 h7"},
             Case{"eight capacity disks", group, "s1", {"h2", "h3", "h4", "h5", "h6", "h7", "h8"}, "refused h8"},
             Case{"sixth group",
                  [](Host& s) {
                      // Creates the groups s1 with h1 up to s5 with h5, which is the largest
                      // number allowed. The disks s6 and h6 remain free, so the number of groups
                      // is the only reason for the refusal.
                      for (const char* i : {"1", "2", "3", "4", "5"}) {
                          FormatGroup(s, std::string("s") + i, {std::string("h") + i});
                      }
                  },
                  "s6",
                  {"h6"},
                  "refused s6"},
             Case{"partitions", [](Host& s) { Get(s, "h2").partitions = true; }, "s1", {"h1", "h2"}, "partitions h2"},
             Case{"ineligible", [](Host& s) { Get(s, "h1").usb = true; }, "s1", {"h1"}, "refused h1"},
             Case{"hard disk and flash disk", none, "s1", {"h1", "s2"}, "incompatible s2"},
             Case{"flash disk for a group with hard disks", group, "s1", {"s2"}, "incompatible s2"},
             Case{"more capacity disks for an unmounted group",
                  [&](Host& s) { group(s), UnmountGroup(s, "s1"); },
                  "s1",
                  {"h2"},
                  "refused s1"},
         }) {
        SCOPED_TRACE(c.name);
        Host state = MakeHost();
        // The setup runs outside Act(). If it throws, the test fails instead of mistaking the
        // exception for the expected result.
        c.before(state);
        EXPECT_EQ(Act(state, [&](Host& s) { FormatGroup(s, c.cacheDisk, c.capacityDisks); }), c.result);
    }
}

// Checks that a host uses one architecture, whether it is determined by its claimed disks or by
// the personality of its cluster. Personality 1 stands for disk groups and 2 for storage pools.
TEST(SimulatedDisks, BelongToDiskGroupsOrToAStoragePoolButNotBoth) {
    const auto group = [](Host& s) { FormatGroup(s, "s1", {"h1"}); };
    const auto pool = [](Host& s) { AddToPool(s, "h2"); };
    const auto join = [](uint32_t personality) {
        // The personality is captured by value, because the returned function runs after join()
        // has ended. The other captures in the tables refer to lambdas that live as long as the
        // test.
        return [personality](Host& s) { JoinCluster(s, "0c000000-0000-0000-0000-000000000001", 0, "", personality); };
    };
    struct Case {
        const char* name;
        std::function<void(Host&)> before;
        std::function<void(Host&)> action;
        const char* result;
    };
    // The last case sets the personality to 2 directly instead of joining a cluster, since joining
    // would refuse s1. With personality 2, the pool can claim h2 although a disk group exists.
    for (const Case& c : {
             Case{"disk group on a host with a storage pool", pool, group, "refused s1"},
             Case{"storage pool on a host with a disk group", group, pool, "refused h2"},
             Case{"disk group in a cluster that uses storage pools", join(2), group, "refused s1"},
             Case{"storage pool in a cluster that uses disk groups", join(1), pool, "refused h2"},
             Case{"host with a storage pool joins a cluster that uses disk groups", pool, join(1), "refused h2"},
             Case{"host with a disk group joins a cluster that uses storage pools", group, join(2), "refused s1"},
             Case{"host with a disk group joins a cluster that uses disk groups", group, join(1), "s1: h1"},
             Case{"a host that already has both can still use both",
                  [&](Host& s) { group(s), s.personality = 2, pool(s); },
                  [](Host& s) {
                      // Unmounting first gives RestampGroup() something to mount again. Describe()
                      // prints only disk groups, so for RemoveFromPool() the case shows that it
                      // doesn't throw and leaves a consistent state.
                      UnmountGroup(s, "s1");
                      RestampGroup(s, "s1");
                      RemoveFromPool(s, "h2");
                  },
                  "s1: h1"},
         }) {
        SCOPED_TRACE(c.name);
        Host state = MakeHost();
        c.before(state);
        EXPECT_EQ(Act(state, c.action), c.result);
    }
}

// Runs each action on a host with two groups. The first has two capacity disks, so one can be
// removed; the second has only h3, which must be refused as the last one.
TEST(SimulatedDisks, CanBeRemovedUnmountedLostAndRestamped) {
    struct Case {
        const char* name;
        std::function<void(Host&)> action;
        const char* result;
    };
    // The uuids follow from the setup below: s1 has d0000001, h1 d0000002, h2 d0000003, s2
    // d0000004 and h3 d0000005. RemoveByUuid() accepts only lost disks, so the cases pull a disk
    // first unless they expect a refusal. Pulling s1 gives h1 and h2 the mark "-" and not "--",
    // which is why MountDisks() may mount them again after s1 returns.
    for (const Case& c : {
             Case{"remove a disk", [](Host& s) { RemoveCapacityDisk(s, "h1"); }, "s1: h2 | s2: h3"},
             Case{"remove the last capacity disk", [](Host& s) { RemoveCapacityDisk(s, "h3"); }, "last h3"},
             Case{"remove a free disk", [](Host& s) { RemoveCapacityDisk(s, "h4"); }, "refused h4"},
             Case{"remove a cache disk alone", [](Host& s) { RemoveCapacityDisk(s, "s1"); }, "refused s1"},
             Case{"remove a lost disk by name", [](Host& s) { PullDisk(s, "h1"), RemoveCapacityDisk(s, "h1"); },
                  "refused h1"},
             Case{"remove a lost disk by uuid", [](Host& s) { PullDisk(s, "h1"), RemoveByUuid(s, Uuid(s, "h1")); },
                  "s1: h2 | s2: h3"},
             Case{"remove a lost group by uuid", [](Host& s) { PullDisk(s, "s1"), RemoveByUuid(s, Uuid(s, "s1")); },
                  "s2: h3"},
             Case{"remove the last capacity disk by uuid",
                  [](Host& s) { PullDisk(s, "h3"), RemoveByUuid(s, Uuid(s, "h3")); },
                  "last pexa:d0000005-0000-0000-0000-000000000001"},
             Case{"remove a present group by uuid", [](Host& s) { RemoveByUuid(s, Uuid(s, "s1")); },
                  "refused pexa:d0000001-0000-0000-0000-000000000001"},
             Case{"remove an unknown uuid", [](Host& s) { RemoveByUuid(s, ""); }, "refused pexa:"},
             Case{"remove a group", [](Host& s) { RemoveGroup(s, "s1"); }, "s2: h3"},
             Case{"remove a group by a capacity disk", [](Host& s) { RemoveGroup(s, "h1"); }, "refused h1"},
             Case{"unmount", [](Host& s) { UnmountGroup(s, "s1"); }, "s1--: h1-- h2-- | s2: h3"},
             Case{"unmount twice", [](Host& s) { UnmountGroup(s, "s1"), UnmountGroup(s, "s1"); }, "refused s1"},
             Case{"lose a capacity disk", [](Host& s) { PullDisk(s, "h1"); }, "s1: h1? h2 | s2: h3"},
             Case{"lose a cache disk", [](Host& s) { PullDisk(s, "s1"); }, "s1?: h1- h2- | s2: h3"},
             Case{"lose twice", [](Host& s) { PullDisk(s, "h1"), PullDisk(s, "h1"); }, "refused h1"},
             Case{"return a present disk", [](Host& s) { ReturnDisk(s, "h1"); }, "refused h1"},
             Case{"return a cache disk without restamping it", [](Host& s) { PullDisk(s, "s1"), ReturnDisk(s, "s1"); },
                  "s1-: h1- h2- | s2: h3"},
             Case{"restamp a group after its cache disk returned",
                  [](Host& s) { PullDisk(s, "s1"), ReturnDisk(s, "s1"), RestampGroup(s, "s1"); }, "s1: h1 h2 | s2: h3"},
             Case{"restamp by uuid while a disk is lost",
                  [](Host& s) { PullDisk(s, "h1"), UnmountGroup(s, "s1"), RestampGroup(s, "pexa:" + Uuid(s, "s1")); },
                  "s1: h1? h2 | s2: h3"},
             Case{"restamp without the cache disk", [](Host& s) { PullDisk(s, "s1"), RestampGroup(s, "s1"); },
                  "refused s1"},
             Case{"restamp some members", [](Host& s) { UnmountGroup(s, "s1"), RestampMembers(s, "s1", {"h2"}); },
                  "s1: h1-- h2 | s2: h3"},
             Case{"restamp another group's member", [](Host& s) { RestampMembers(s, "s1", {"h3"}); }, "refused h3"},
             Case{"MountDisks mounts a returned group",
                  [](Host& s) { PullDisk(s, "s1"), ReturnDisk(s, "s1"), MountDisks(s); }, "s1: h1 h2 | s2: h3"},
             Case{"MountDisks skips disks that were unmounted on purpose",
                  [](Host& s) { UnmountGroup(s, "s1"), MountDisks(s); }, "s1--: h1-- h2-- | s2: h3"},
             Case{"MountDisks skips a group without its cache disk", [](Host& s) { PullDisk(s, "s1"), MountDisks(s); },
                  "s1?: h1- h2- | s2: h3"},
         }) {
        SCOPED_TRACE(c.name);
        Host state = MakeHost();
        // The order of these two calls determines the uuids that the table expects.
        FormatGroup(state, "s1", {"h1", "h2"});
        FormatGroup(state, "s2", {"h3"});
        // Taken before the action, so that the check below notices if unmounting, restamping or a
        // refused action changes the uuid. The disk h2 is suitable because it belongs to the group
        // that most cases act on.
        const std::string uuid = Uuid(state, "h2");
        EXPECT_EQ(Act(state, c.action), c.result);
        // A disk keeps its storage uuid as long as it is claimed.
        EXPECT_EQ(Uuid(state, "h2"), Get(state, "h2").IsClaimed() ? uuid : "");
    }
}

// Follows one group through both ways of being unmounted. Losing the cache disk leaves something
// to mount, while an explicit UnmountGroup() doesn't.
TEST(SimulatedDisks, AreReportedAsMountableUnlessUnmountedOnPurpose) {
    Host state = MakeHost();
    FormatGroup(state, "s1", {"h1"});
    EXPECT_FALSE(HasDisksToMount(state));
    PullDisk(state, "s1");
    EXPECT_TRUE(HasDisksToMount(state));  // h1 is present, but unmounted
    // Returning s1 doesn't mount it. MountDisks() has to mount both s1 and h1 before nothing is
    // left to do.
    ReturnDisk(state, "s1");
    MountDisks(state);
    EXPECT_FALSE(HasDisksToMount(state));
    UnmountGroup(state, "s1");
    EXPECT_FALSE(HasDisksToMount(state));
}

// The mark can be set and cleared on a free flash disk. Clearing a mark that isn't set, marking a
// hard disk and marking a claimed disk are all refused.
TEST(SimulatedDisks, CanBeMarkedAsCapacityFlash) {
    Host state = MakeHost();
    SetCapacityFlash(state, "s1", true);
    EXPECT_TRUE(DescribeDisk(Get(state, "s1")).capacityFlash);
    SetCapacityFlash(state, "s1", false);
    EXPECT_FALSE(Get(state, "s1").capacityFlash);
    try {
        SetCapacityFlash(state, "s1", false);
        FAIL();
    } catch (const PexaStorageException& e) {
        // Only a part of the message is compared, so the text around it can change without
        // breaking the test.
        EXPECT_NE(e.GetMessage().find("Disk is not marked as capacity flash"), std::string::npos);
        EXPECT_EQ(e.GetDiskName(), "s1");
    }
    EXPECT_THROW(SetCapacityFlash(state, "h1", true), PexaStorageException);
    // Claims s1, so that the next call is refused although the same call succeeded while the disk
    // was free.
    FormatGroup(state, "s1", {"h1"});
    EXPECT_THROW(SetCapacityFlash(state, "s1", true), PexaStorageException);
}

// The group of s2 is created first and must be listed first, although s1 comes earlier among the
// disks. One group then loses its cache disk and the other a capacity disk, to compare how the two
// losses are reported.
TEST(SimulatedDisks, AreListedByGroupInTheOrderOfClaiming) {
    Host state = MakeHost();
    FormatGroup(state, "s2", {"s3"});
    FormatGroup(state, "s1", {"h1", "h2"});
    PullDisk(state, "s2");
    PullDisk(state, "h1");
    auto groups = DescribeGroups(state, true);
    // Stops the test if the number is wrong, since the next lines access the elements by index.
    ASSERT_EQ(groups.size(), 2U);
    EXPECT_EQ(groups[0].cacheDiskName, "");
    EXPECT_EQ(groups[0].cacheDiskUuid, Uuid(state, "s2"));
    EXPECT_TRUE(groups[0].allFlash);
    // Only the loss of the cache disk excludes a group. The other group has lost h1 and isn't
    // excluded.
    EXPECT_TRUE(groups[0].excluded);
    EXPECT_EQ(groups[1].cacheDiskName, "s1");
    EXPECT_FALSE(groups[1].allFlash);
    EXPECT_FALSE(groups[1].excluded);
    ASSERT_EQ(groups[1].capacityDisks.size(), 2U);
    // The lost capacity disk keeps its place in the list, with an empty name and its uuid.
    EXPECT_EQ(groups[1].capacityDisks[0].name, "");
    EXPECT_EQ(groups[1].capacityDisks[0].pexaUuid, Uuid(state, "h1"));
    EXPECT_EQ(groups[1].capacityDisks[1].name, "h2");

    // Without groups whose cache disk is lost, only the group of s1 remains.
    EXPECT_EQ(DescribeGroups(state, false).size(), 1U);
}

}  // namespace
}  // namespace SimulatedHost
