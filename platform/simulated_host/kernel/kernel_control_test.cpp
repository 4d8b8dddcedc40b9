/*
 * Tests the kernel control calls against the simulated host: finding disks, progress reports,
 * evacuation, mounting, wiping, modes and switches. The fixture formats a disk group directly in
 * the World and collects progress reports as text with the simulated second in which they came.
 * Tests then call the public classes and compare their answers, the reports or the state of the
 * World. The last test takes a table of operations, makes them fail at the call gate and checks
 * that the host stays equal to a copy made before.
 */
#include <gmock/gmock.h>

#include <functional>

#include "platform/config_store/setting_store.h"
#include "platform/kernel_control/advanced_options.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/disk_sanitize.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/kernel_control/wipe_records.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread_pool.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/storage_pool.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Lib::Pexa::PexaStorageException;
using HostCtl::Pexa::EqualSequentialProgress;
using HostCtl::Pexa::PexaDiskRecord;
using HostCtl::Pexa::RestampProgressInfo;
using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::Host;
using SimulatedHost::World;
using testing::ElementsAre;
using testing::IsEmpty;
using Welmo::CallGate;

/// Tests with the default host and one disk group: cache disk naa.ssd0, capacity disks naa.cap0 and naa.cap1.
class KernelControl : public testing::Test {
protected:
    KernelControl() {
        // Formats the group in the state itself, not through PexaInfo, and before the hook is set,
        // so a test starts without reports.
        World::Get().Apply(
            [](Host& state) { SimulatedHost::FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"}); });
        // Turns a report into text such as "task 1/3 33% at 0": the index and count of the step,
        // the percentage, and the whole seconds since the fixture was made.
        PexaInfoDisk::diskOpProgFun = [this](const std::string& task, int count, int index, int percent) {
            const int64_t second = (Welmo::Clock::MonotonicMicros() - start) / 1'000'000;
            reports.push_back(task + " " + std::to_string(index) + "/" + std::to_string(count) + " " +
                              std::to_string(percent) + "% at " + std::to_string(second));
        };
    }

    // Reads the current state at every call, so tests can compare a disk before and after a
    // change. The disk must exist, because the pointer isn't checked. The result is empty once the
    // disk has left its group.
    static std::string Uuid(const std::string& disk) {
        return SimulatedHost::FindDisk(*World::Get().Read(), disk)->storageUuid;
    }
    // Sets how long moving the data off a disk takes, in simulated seconds.
    static void SetEvacuationSeconds(int64_t seconds) {
        World::Get().Apply([&](Host& state) { state.evacuationSeconds = seconds; });
    }

    const Welmo::Test::RootFolder root;
    // Must be declared before start, which is to be read from the simulated clock.
    Welmo::Test::SimulatedClock clock;
    int64_t start = Welmo::Clock::MonotonicMicros();
    std::vector<std::string> reports;
    Welmo::Ref<PexaInfo> info = PexaPluginImpl().GetPexaInfo();
    // Initialized from info, so it has to be declared after it.
    const PexaInfoDisk& disks = info->GetInfoDisk();
    EqualSequentialProgress progress{"task", 3};
    // Step 1 of 3, which is why reports of calls that take this step begin with "task 1/3".
    SequentialProgressStep step{1, progress};
};

TEST_F(KernelControl, FindsDisksByName) {
    // One pulled disk belongs to the group and the other to none. The group still misses the
    // first, while nothing remembers the second.
    World::Get().Apply([](Host& state) {
        SimulatedHost::PullDisk(state, "naa.cap1");
        SimulatedHost::PullDisk(state, "naa.cap3");
    });
    auto query = [&](const std::vector<std::string>& names, bool withLost) {
        // Starts with an empty record to show that QueryDisks replaces the contents. If the record
        // stayed, the text would begin with a space.
        std::vector<PexaDiskRecord> records{{}};
        disks.QueryDisks(names, records, withLost);
        std::string found;
        for (const PexaDiskRecord& record : records) found += record.name + (record.absent ? "? " : " ");
        return found;
    };
    // The lone question mark is naa.cap1: it is absent and its name is empty. The unused naa.cap3
    // doesn't appear at all.
    EXPECT_EQ(query({}, true), "naa.ssd0 naa.ssd1 naa.cap0 ? naa.cap2 ");
    EXPECT_EQ(query({}, false), "naa.ssd0 naa.ssd1 naa.cap0 naa.cap2 ");
    // The answer follows the order of the host's disks, not of the names asked for. Unknown and
    // lost names are left out without an error.
    EXPECT_EQ(query({"naa.cap2", "naa.none", "naa.cap1", "naa.ssd1"}, true), "naa.ssd1 naa.cap2 ");
    EXPECT_EQ(query({"pexa:" + Uuid("naa.cap1")}, true), "") << "lost disks have no name";

    // Of the three disks in the group, the pulled one isn't counted.
    EXPECT_EQ(PexaUtil::GetPexaDisks(1, false).size(), 2U);
    EXPECT_TRUE(disks.IsPexaDiskMounted({}, "naa.cap0"));
    // The last argument narrows the question to the group of that cache disk, so naa.ssd1 in the
    // next check gives false.
    EXPECT_TRUE(disks.IsPexaDiskMounted({}, "naa.cap0", "naa.ssd0"));
    EXPECT_FALSE(disks.IsPexaDiskMounted({}, "naa.cap0", "naa.ssd1"));
    EXPECT_FALSE(disks.IsPexaDiskMounted({}, "naa.cap1"));
    // A disk that exists but is in no group is just not mounted, while the unknown name in the
    // next check throws.
    EXPECT_FALSE(disks.IsPexaDiskMounted({}, "naa.cap2"));
    EXPECT_THROW(disks.IsPexaDiskMounted({}, "naa.none"), PexaStorageException);
}

TEST_F(KernelControl, ReportsEachFinishedDisk) {
    // The cache disk and two capacity disks share one step, so they finish at 1/3, 2/3 and 3/3 of
    // it. The percentages are cut, not rounded: 66, not 67.
    info->FormatDiskGroup("naa.ssd1", {"naa.cap2", "naa.cap3"}, step, 2);
    // Takes the reports and leaves the vector empty, so that the next check sees only new ones.
    EXPECT_THAT(std::exchange(reports, {}),
                ElementsAre("task 1/3 33% at 0", "task 1/3 66% at 0", "task 1/3 100% at 0"));
    // The progress info brings its own count and index, here 2 and 0, so the fixture's step plays
    // no part.
    disks.RestampDiskGroup("naa.ssd0", RestampProgressInfo{"task", 2, 0}, false);
    EXPECT_THAT(std::exchange(reports, {}),
                ElementsAre("task 0/2 33% at 0", "task 0/2 66% at 0", "task 0/2 100% at 0"));
    // Without a task there is nothing to report to, yet the restamp itself must still work.
    disks.RestampDiskGroup("naa.ssd0", RestampProgressInfo{}, false);
    EXPECT_THAT(reports, IsEmpty());
}

TEST_F(KernelControl, EvacuatesDataBeforeRemovingADisk) {
    SetEvacuationSeconds(100);
    bool wasThere = false;
    Welmo::System::ThreadPool pool;
    Welmo::Ref<Welmo::System::ScheduledItem> item;
    // Looks at the disk after 99 of the 100 seconds, given in microseconds. It must still have its
    // storage uuid then, because it may leave the group only when its data has been moved.
    pool.ScheduleTimer<void>([&](auto*) { wasThere = !Uuid("naa.cap0").empty(); }, 99'000'000, item);
    // Returns only after the evacuation, at second 100, so the timer above has run by the next
    // line.
    disks.RemoveCapacityDisk("naa.cap0", "EvacuateAllData", "User", step);
    EXPECT_TRUE(wasThere);
    EXPECT_EQ(Uuid("naa.cap0"), "");
    // Nine reports come during the evacuation, one for every 10 seconds and 10%, and the last one
    // when the disk is removed.
    ASSERT_EQ(reports.size(), 10U);
    EXPECT_EQ(reports[0], "task 1/3 10% at 10");
    EXPECT_EQ(reports[8], "task 1/3 90% at 90");
    EXPECT_EQ(reports[9], "task 1/3 100% at 100");

    // Invalid requests fail immediately, before any data is moved. With "NoAction", no data is moved, so the removal
    // takes no time.
    reports.clear();
    // With naa.cap0 gone, this is the only capacity disk left in the group.
    EXPECT_THROW(disks.RemoveCapacityDisk("naa.cap1", "EvacuateAllData", "User", step), PexaStorageException);
    // A mode that isn't known is refused with the general exception, not with the one for storage
    // errors.
    EXPECT_THROW(disks.RemoveDiskGroup("naa.ssd0", "Whatever", "User", step), PexaCtlException);
    disks.RemoveDiskGroup("naa.ssd0", "NoAction", "User", step);
    // One report in all, still at second 100: neither the two refused calls nor the removal moved
    // the clock or reported anything else.
    EXPECT_THAT(reports, ElementsAre("task 1/3 100% at 100"));
}

TEST_F(KernelControl, SucceedsEvenIfAProgressReportFails) {
    // An exception from the hook must neither reach the caller of the unmount nor undo it.
    PexaInfoDisk::diskOpProgFun = [](const std::string&, int, int, int) { throw PexaCtlException("no task"); };
    info->UnmountDiskGroup("naa.ssd0", "NoAction", step, "User", false);
    EXPECT_FALSE(disks.IsPexaDiskMounted({}, "naa.ssd0"));
}

TEST_F(KernelControl, WaitsForStartedDiskJobsIfALaterOneIsRefused) {
    bool hasRun = false;
    // The job that was accepted calls this hook, so hasRun shows whether it ran.
    HostCtl::Pexa::PexaInfo::taskProgFun = [&](const std::string&, uint64_t, int) { hasRun = true; };
    Welmo::System::ThreadPool pool;
    int posted = 0;
    // Accepts the first job and runs it a second later, but refuses the second one by throwing.
    disks.SetDiskOpEnqueuer([&](const std::function<void()>& job) {
        if (++posted == 2) throw Welmo::InvalidStateException("The thread pool is shutting down");
        Welmo::Ref<Welmo::System::ScheduledItem> item;
        // The job is copied into the timer, because the reference may no longer be valid when the
        // timer fires.
        pool.ScheduleTimer<void>([job](auto*) { job(); }, 1'000'000, item);
    });
    // The refusal reaches the caller as a PexaCtlException. It may do so only after the first job
    // has ended, which the next check proves: without waiting, hasRun would still be false.
    EXPECT_THROW(disks.TrimDisks({{"naa.cap0", false}, {"naa.cap1", false}}, true, "task"), PexaCtlException);
    EXPECT_TRUE(hasRun);
    // Both hooks refer to local variables of this test, so they must be gone before it returns.
    disks.SetDiskOpEnqueuer(nullptr);
    HostCtl::Pexa::PexaInfo::taskProgFun = nullptr;
}

TEST_F(KernelControl, MountsADiskGroupAfterItsCacheDiskReturned) {
    EXPECT_FALSE(info->IsAutoMountRequired());
    // Pulling the cache disk takes the whole group down, so a mount is now required. It can't
    // succeed before the disk is back, so the first claim returns false.
    World::Get().Apply([](Host& state) { SimulatedHost::PullDisk(state, "naa.ssd0"); });
    EXPECT_TRUE(info->IsAutoMountRequired());
    EXPECT_FALSE(disks.ClaimUnmountedDiskgroup());
    World::Get().Apply([](Host& state) { SimulatedHost::ReturnDisk(state, "naa.ssd0"); });
    EXPECT_TRUE(disks.ClaimUnmountedDiskgroup());
    // Claiming mounts the capacity disks along with the cache disk.
    EXPECT_TRUE(disks.IsPexaDiskMounted({}, "naa.cap1"));
}

TEST_F(KernelControl, ReportsADiskAsErasedUntilItsNextWipeOrClaim) {
    namespace Luns = KelmCtl::Storage::DiskLunApi;
    using HostCtl::Pexa::WipeDiskInfo;
    using HostCtl::Pexa::WipeDiskState;
    // A disk outside the fixture's group, so that it can be wiped.
    const std::string disk = "naa.cap2";
    // Joins the start time from the saved record with the status of the disk, such as "first:
    // Success". The two come from different places, so a test can see which of them changed. Call
    // record first: for a missing key, the map would give a null pointer.
    const auto describe = [&] {
        std::map<std::string, std::shared_ptr<WipeDiskInfo>> records;
        PexaUtil::RestoreWipeDiskInfosFromSettingStore(records);
        HostCtl::Storage::Lun::LunSanitizeProgress last;
        return records[disk]->startTime + ": " +
               Luns::LunSanitizeReturnStatusToString(Luns::GetSanitizeProgress(disk, last));
    };
    const auto record = [&](const char* startTime) {
        PexaUtil::AddOrUpdateWipeDiskInfoToSettingStore({.diskName = disk, .startTime = startTime});
    };
    // The first wipe takes no simulated time, so it has succeeded by the time it is described.
    record("first");
    Luns::IssueSanitizeRequest(disk);
    EXPECT_EQ(describe(), "first: Success");

    const auto store = TekuSettingStore::SettingStore::GetStore(TekuSettingStore::sGlobalNamespace);
    // While this transaction is open, the record can't be saved. The failed attempt must leave the
    // earlier record in place.
    store->BeginTransaction();
    EXPECT_THROW(record("the record can't be saved"), PexaCtlException);
    // Ends the transaction, so that the next record can be saved again.
    store->AbortTransaction();
    EXPECT_EQ(describe(), "first: Success");

    record("second");
    EXPECT_EQ(describe(), "second: Success");  // of the first wipe, because the disk has received no new request
    // The clock doesn't advance by itself here, so a wipe of 1000 seconds stays in progress.
    World::Get().Apply([](Host& state) { state.sanitizeSeconds = 1000; });
    Luns::IssueSanitizeRequest(disk);
    EXPECT_EQ(describe(), "second: In progress");
    // Moves the end of the wipe into the past, which finishes it without waiting.
    World::Get().Apply([&](Host& state) { SimulatedHost::GetDisk(state, disk).erasingEnd = 0; });
    EXPECT_EQ(describe(), "second: Success");
    // Claiming the disk for the storage pool ends its erased status. Removing it from the pool
    // doesn't bring the status back, so the last check expects "Not in progress" and not
    // "Success". The record with its start time stays.
    World::Get().Apply([&](Host& state) {
        state.personality = 2;
        SimulatedHost::AddToPool(state, disk);
    });
    World::Get().Apply([&](Host& state) { SimulatedHost::RemoveFromPool(state, disk); });
    EXPECT_EQ(describe(), "second: Not in progress");
}

TEST_F(KernelControl, ReadsModeAndSwitchesOutsideAnyCluster) {
    // Written to the state directly, since SetMode would refuse the "Mode_Compute" used further
    // down.
    World::Get().Apply([](Host& state) {
        state.mode = "Mode_Storage";
        state.switches["IsPexaScClientEnabled"] = true;
    });
    // The host is in no cluster, and the mode must be readable all the same.
    EXPECT_FALSE(info->GetInfoCluster().GetClusterInfo(true)->enabled);
    EXPECT_EQ(info->GetInfoCluster().GetModeConfig(), "Mode_Storage");
    EXPECT_FALSE(info->GetInfoCluster().IsComputeMode());
    World::Get().Apply([](Host& state) { state.mode = "Mode_Compute"; });
    EXPECT_TRUE(info->GetInfoCluster().IsComputeMode());
    EXPECT_TRUE(PexaUtil::IsPexaScClientEnabled());
    // A switch that isn't set in the state is off.
    EXPECT_FALSE(PexaUtil::IsPexaDP2FssEnabled());
    EXPECT_TRUE(PexaUtil::IsValidUuid(PexaUtil::GetNodeUuid()));
    // In turn: empty, one digit short with 35 characters, a letter that isn't hexadecimal, and the
    // right length of 36 with the dashes in the wrong places.
    for (const char* text : {"", "0a000000-0000-0000-0000-00000000000", "0a000000-0000-0000-0000-00000000000g",
                             "0a0000000000-0000-0000-0000-00000001"}) {
        EXPECT_FALSE(PexaUtil::IsValidUuid(text)) << text;
    }
}

// Every operation passes the call gate, where this test makes it fail. A failed operation must not change the host.
// Operations on several disks pass the gate once for each disk.
TEST_F(KernelControl, InjectedFailuresChangeNothing) {
    // Neither disk is in a group. Where a case uses both, the failure strikes at the second one,
    // when the first has already passed the gate. This shows that an operation on several disks
    // isn't left half done.
    const std::vector<std::string> two = {"naa.cap2", "naa.cap3"};
    // Some operations pass the gate with a storage uuid instead of a disk name, so the table needs
    // the uuids beforehand.
    const std::string cacheUuid = Uuid("naa.ssd0");
    const std::string capacityUuid = Uuid("naa.cap1");
    const RestampProgressInfo restamp{"task", 1, 0};
    std::vector<PexaDiskRecord> records;
    std::vector<HostCtl::Pexa::DiskGroupRecord> groups;
    HostCtl::Pexa::PexaClusterInfoDetailed cluster;
    std::set<std::string> nodes;
    const PexaInfoCluster& clusterInfo = info->GetInfoCluster();
    const PexaInfoNetwork& network = info->GetInfoNetwork();
    const auto address = HostCtl::Pexa::PexaIpAddress::Ipv4("10.0.0.1");
    const HostCtl::Pexa::PexaKelmNicConfig2 nic("kelm1", address, {}, address, {}, 1, 2, true, false, false);
    const PEXAUUID uuid{{1, 2}};

    // One operation to be made to fail. It runs twice, so it must not depend on having succeeded
    // before.
    struct Case {
        // Must be spelled exactly as the operation passes it to EnterGate. With another name the
        // failure wouldn't be injected, and the test would report it as ignored.
        const char* call;
        std::string disk;  // the operation fails when it passes the gate for this disk
        std::function<void()> run;
    };
    // The entries made from settings.def write the negated standard value, so a setter that got
    // past the failure wouldn't just repeat the standard one. Those from switches.def only read.
    const Case cases[] = {
        {"PexaPluginImpl.GetPexaInfo", "", [&] { PexaPluginImpl().GetPexaInfo(); }},
        {"PexaInfo.Refresh", "", [&] { info->Refresh(); }},
        {"PexaInfo.FormatDiskGroup", "naa.cap3", [&] { info->FormatDiskGroup("naa.ssd1", two, step, 2); }},
        {"PexaInfo.UnmountDiskGroup", "naa.ssd0",
         [&] { info->UnmountDiskGroup("naa.ssd0", "NoAction", step, "", false); }},
        {"PexaInfo.UnmountDiskGroupByCacheName", "naa.ssd0",
         [&] { info->UnmountDiskGroupByCacheName("naa.ssd0", true); }},
        {"PexaInfo.UpgradeDiskMappingFormat", "naa.ssd0", [&] { info->UpgradeDiskMappingFormat("naa.ssd0"); }},
        {"PexaInfo.RemoveByUuid", capacityUuid, [&] { info->RemoveByUuid(capacityUuid, step, "NoAction", ""); }},
        {"PexaInfo.IsAutoMountRequired", "", [&] { info->IsAutoMountRequired(); }},
        {"PexaInfoDisk.QueryDisks", "naa.cap3", [&] { disks.QueryDisks(two, records, true); }},
        {"PexaInfoDisk.ListDiskGroups", "", [&] { disks.ListDiskGroups(groups, true); }},
        {"PexaInfoDisk.ListDiskMappings", "", [&] { disks.ListDiskMappings({}, groups, false); }},
        {"PexaInfoDisk.IsPexaDiskMounted", "naa.cap0", [&] { disks.IsPexaDiskMounted({}, "naa.cap0"); }},
        {"PexaInfoDisk.RemoveCapacityDisk", "naa.cap0",
         [&] { disks.RemoveCapacityDisk("naa.cap0", "NoAction", "", step); }},
        {"PexaInfoDisk.RemoveDiskGroup", "naa.ssd0", [&] { disks.RemoveDiskGroup("naa.ssd0", "NoAction", "", step); }},
        {"PexaInfoDisk.RestampDiskGroupByUuid", cacheUuid, [&] { disks.RestampDiskGroupByUuid(cacheUuid, restamp); }},
        {"PexaInfoDisk.RestampDiskGroupMembers", "naa.cap1",
         [&] { disks.RestampDiskGroupMembers("naa.ssd0", {"naa.cap0", "naa.cap1"}); }},
        {"PexaInfoDisk.RestampDiskGroup", "naa.ssd0", [&] { disks.RestampDiskGroup("naa.ssd0", restamp, false); }},
        {"PexaInfoDisk.ClaimUnmountedDiskgroup", "",
         [&] {
             // This call can answer a failure by returning false. The entry turns that into the
             // exception that the loop below expects.
             if (!disks.ClaimUnmountedDiskgroup()) throw PexaCtlException("not yet");
         }},
        {"PexaInfoDisk.TrimDisks", "naa.cap1", [&] { disks.TrimDisks({{"naa.cap1", false}}, true, "task"); }},
        {"PexaInfoDisk.UpdateStoragePoolDisks", cacheUuid, [&] { disks.UpdateStoragePoolDisks({cacheUuid}, 0); }},
        {"PexaInfo.AddStoragePoolDisks", "naa.cap3",
         [&] { info->AddStoragePoolDisks({{"naa.cap3", HostCtl::Pexa::DiskType::SingleTier}}, step); }},
        {"PexaInfo.RemoveStoragePoolDisk", cacheUuid,
         [&] { info->RemoveStoragePoolDisk(cacheUuid, "NoAction", step, false); }},
        {"PexaInfoDisk.TagCapacityFlash", "naa.ssd1", [&] { disks.TagCapacityFlash("naa.ssd1"); }},
        {"PexaInfoDisk.UntagCapacityFlash", "naa.ssd1", [&] { disks.UntagCapacityFlash("naa.ssd1"); }},
        {"PexaInfoDisk.SetDiskOpEnqueuer", "", [&] { disks.SetDiskOpEnqueuer(nullptr); }},
        {"PexaInfoDisk.SetWipeStoragePoolDisksCallback", "", [&] { disks.SetWipeStoragePoolDisksCallback(nullptr); }},
        {"PexaInfoCluster.GetClusterInfo", "", [&] { clusterInfo.GetClusterInfo(true); }},
        {"PexaInfoCluster.GetClusterInfoDetailed", "", [&] { clusterInfo.GetClusterInfoDetailed(cluster, ""); }},
        {"PexaInfoCluster.GetFirstClusterUuid", "", [&] { clusterInfo.GetFirstClusterUuid(); }},
        {"PexaInfoCluster.GetModeConfig", "", [&] { clusterInfo.GetModeConfig(); }},
        {"PexaInfoCluster.IsComputeMode", "", [&] { clusterInfo.IsComputeMode(); }},
        {"PexaInfoCluster.IsPexaKrennEnabled", "", [&] { clusterInfo.IsPexaKrennEnabled(true); }},
        {"PexaInfoNetwork.GetKelmNicConfigs", "", [&] { info->GetInfoNetwork().GetKelmNicConfigs(); }},
        {"PexaInfoNetwork.GetKelmNicConfigs2", "", [&] { network.GetKelmNicConfigs2(); }},
        {"PexaInfoNetwork.AddKelmNic", "kelm1", [&] { network.AddKelmNic(nic); }},
        {"PexaInfoNetwork.RemoveKelmNic", "kelm1", [&] { network.RemoveKelmNic("kelm1", false, "pexa"); }},
        {"PexaInfoNetwork.AddUnicastAgent", "10.0.0.1",
         [&] { network.AddUnicastAgent("", 3, true, address, 1, false, "", "", "", "", ""); }},
        {"PexaInfo.RemoveUnicastAgent", "10.0.0.1",
         [&] { info->RemoveUnicastAgent("", address, 1, 3, false, "", false); }},
        {"PexaInfo.JoinCluster", "", [&] { info->JoinCluster(uuid, false, 0, "", 1, true, false, false); }},
        {"PexaInfo.JoinAsComputeClient", "", [&] { info->JoinAsComputeClient(PexaUuidToText(uuid), false); }},
        {"PexaInfo.SetTivfs", "", [&] { info->SetTivfs(true); }},
        {"PexaInfo.SetConfigGeneration", "", [&] { info->SetConfigGeneration({.number = 1}, false); }},
        {"AdvancedOptionApi.AdvOptGetIntegerValue", "hostCapacityUpdateTimeout",
         [&] { Adv::AdvancedOptionApi::AdvOptGetIntegerValue("PEXA", "hostCapacityUpdateTimeout"); }},
        {"PexaInfoFaultDomain.SetHostFaultDomain", "", [&] { info->GetInfoFaultDomain().SetHostFaultDomain("a"); }},
        {"PexaInfoFaultDomain.GetHostFaultDomain", "", [&] { info->GetInfoFaultDomain().GetHostFaultDomain(); }},
        {"PexaUtil.GetPexaDisks", "", [&] { PexaUtil::GetPexaDisks(1, false); }},
        {"PexaUtil.GetNodeUuid", "", [&] { PexaUtil::GetNodeUuid(); }},
        {"PexaUtil.GetNodeType", "", [&] { PexaUtil::GetNodeType(); }},
        {"PexaUtil.GetWitnessNodesFromQuilm", "", [&] { PexaUtil::GetWitnessNodesFromQuilm(nodes); }},
        {"PexaUtil.SetOpenDeviceTimeout", "", [&] { PexaUtil::SetOpenDeviceTimeout(1, 1); }},
        {"PexaUtil.ResetMatchInUseDiskOption", "", [&] { PexaUtil::ResetMatchInUseDiskOption(); }},
        {"PexaUtil.OnPexaSystemRefresh", "", [&] { PexaUtil::OnPexaSystemRefresh(); }},
        {"PexaUtil.StopPexaMgmtDaemon", "", [&] { PexaUtil::StopPexaMgmtDaemon(); }},
        {"PexaInfo.SetMode", "", [&] { info->SetMode("Mode_Storage"); }},
        {"PexaInfo.SetAffinitizedSite", "c", [&] { info->SetAffinitizedSite("c", "site"); }},
        {"PexaInfo.StoreSiteAffinities", "", [&] { info->StoreSiteAffinities({{"c", {"a", "b"}}}); }},
        {"PexaInfoDit.SetRemoteDITRekeyInterval", "c",
         [&] { info->GetInfoDit().SetRemoteDITRekeyInterval("c", 1, true); }},
        {"PexaInfoDataEfficiency.SetKrennDedupState", "",
         [&] { info->GetInfoDataEfficiency().SetKrennDedupState(1, "store"); }},
        {"PexaInfoDatastore.AddPexaDatastore", cacheUuid,
         [&] { info->GetInfoDatastore().AddPexaDatastore({cacheUuid, "a", cacheUuid, false, 1}); }},
#define SETTING(name, member, type, standard) {"PexaInfo.Set" #name, "", [&] { info->Set##name(type{!standard}); }},
#include "platform/kernel_control/settings.def"
#undef SETTING
#define SWITCH(name) {"PexaUtil." #name, "", [] { PexaUtil::name(); }},
#include "platform/kernel_control/switches.def"
#undef SWITCH
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.call);
        // Removes the failure that the previous case injected, which would otherwise still be
        // active.
        CallGate::Reset();
        // A full copy, not a snapshot, to be compared with the host after both failures.
        const Host before = *World::Get().Read();
        // The first failure is a handler that throws. Its exception has to arrive unchanged, with
        // the message and the name it was given.
        CallGate::Fail(c.call, c.disk,
                       [](std::string_view disk) { throw PexaStorageException("injected", std::string(disk)); });
        // Caught by hand and not with EXPECT_THROW, because the contents of the exception are
        // checked too.
        try {
            c.run();
            ADD_FAILURE() << "the injected failure was ignored";
        } catch (const PexaStorageException& e) {
            EXPECT_EQ(e.GetMessage(), "injected");
            EXPECT_EQ(e.GetDiskName(), c.disk);
        }
        // The second failure is a number instead of a handler, and the operation itself has to
        // turn it into an exception.
        CallGate::Fail(c.call, c.disk, 5);
        EXPECT_THROW(c.run(), PexaCtlException);
        // Compares the whole state, so a change in a part that has nothing to do with the
        // operation is found as well.
        EXPECT_EQ(*World::Get().Read(), before);
        // A failed operation must not report progress either, not even for the disks that passed
        // the gate before the failure.
        EXPECT_THAT(reports, IsEmpty());
    }
}

}  // namespace
}  // namespace KelmCtl::Pexa
