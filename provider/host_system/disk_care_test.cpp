// Tests how this host mounts disks that have returned, rebuilds disk groups, and manages the disks of its storage pool.
#include <algorithm>
#include <map>

#include "platform/config_store/store_object.h"
#include "platform/host_agent/task.h"
#include "platform/runtime/log_sinks.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/storage_pool.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/disk_names.h"
#include "provider/host_system/task_work.h"
#include "provider/testing/provider_host.h"

namespace Hostsvc {
namespace {

using Pexasvc::NewTask;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

// The simulated clock counts in microseconds, so a number of seconds is multiplied by this.
constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";

class DiskCareTest : public ProviderHost {
protected:
    // Leaves Start() to the tests, so that they can change the host or inject failures before the
    // provider does its first work.
    DiskCareTest() {
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        SetHost({"s1", "h1", "h2", "h3"});
    }
    // Follows the order of the host's disk list and puts a space after each name, so expected
    // values end with a space, as in "h1 h2 ". Without mounted disks the text is empty.
    static std::string ListMounted() {
        std::string text;
        for (const auto state = World::Get().Read(); const SimulatedHost::Disk& disk : state->disks) {
            if (disk.mounted) text += disk.name + " ";
        }
        return text;
    }
    // Compares whole entries, so a call that was recorded as "PexaInfoDisk.TrimDisks s1" counts
    // under that full text and not under the bare name.
    static std::ptrdiff_t CountCalls(const std::string& name) { return std::ranges::count(CallGate::Calls(), name); }
};

// One case of ClaimingTest: the personality with which the host joins the cluster, the platform
// call that must mount its disks, and the text ListMounted() must return once they are mounted.
struct Architecture {
    int personality;
    const char* claim;
    const char* disks;
};
class ClaimingTest : public DiskCareTest, public testing::WithParamInterface<Architecture> {};

TEST_P(ClaimingTest, MountsDisksAfterARebootExceptThoseUnmountedOnPurpose) {
    const auto [personality, claim, disks] = GetParam();
    const bool isKrenn = personality == 2;
    ChangeHost([&](Host& state) {
        SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", static_cast<uint32_t>(personality));
        if (isKrenn) {
            for (const char* name : {"h1", "h2", "h3"}) SimulatedHost::AddToPool(state, name);
            // This is the disk unmounted on purpose. The expected list of this case is "h1 h2 ",
            // so claiming h3 after the reboot would fail the test.
            SimulatedHost::UnmountFromPool(state, "h3");
        } else {
            SimulatedHost::FormatGroup(state, "s1", {"h1", "h2"});
        }
        SimulatedHost::Reboot(state);
    });
    // Must be set before Start(), because the first attempt to claim the disks already happens
    // there.
    CallGate::Fail(claim, "", 5, 0, 3);
    const Welmo::Test::LogCapture log;
    Start();
    int attempts = 1;
    // The waits double after each failure. Attempt 1 is made at 0 s, attempt 2 at 2 s and attempt
    // 3 at 6 s, and all of them fail; attempt 4 at 14 s succeeds, which is checked after the loop.
    for (const int seconds : {2, 4, 8}) {
        EXPECT_EQ(CountCalls(claim), attempts++);
        EXPECT_EQ(ListMounted(), "");
        SimulatedClock::Advance(seconds * kSecond);
    }
    EXPECT_EQ(ListMounted(), disks);
    EXPECT_EQ(log.Count("request done, doWait: 8"), 1);
    // Holding this reference keeps the old object alive, so its address can't be reused and a
    // different pointer below proves that the agent got a new value.
    const Ref<Ardel::Any> known = agent->State().datastoreConfig;
    SimulatedClock::Advance(200 * kSecond);
    EXPECT_NE(agent->State().datastoreConfig.Get(), known.Get())
        << "the host agent was not notified of the mounted disks";
    // The baseline is taken after the retries, so that the last check counts just the claims
    // caused by the returned disk.
    const auto count = CountCalls(claim);

    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h1"); });
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h1"); });
    {
        const ProviderGuard guard(provider);
        provider->Refresh();
    }
    // Checks both sides of the 100 s delay: 99 s after the refresh the disk must still be
    // unmounted, and one second later it must be mounted, with exactly one more claim.
    SimulatedClock::Advance(99 * kSecond);
    EXPECT_NE(ListMounted(), disks);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(ListMounted(), disks);
    EXPECT_EQ(CountCalls(claim), count + 1);
}
INSTANTIATE_TEST_SUITE_P(Architectures, ClaimingTest,
                         testing::Values(Architecture{1, "PexaInfoDisk.ClaimUnmountedDiskgroup", "s1 h1 h2 "},
                                         Architecture{2, "PexaInfoDisk.ClaimUnmountedSpDisk", "h1 h2 "}),
                         [](const auto& info) { return NameArchitecture(info.param.personality); });

// The mount of the returned group s1 has to wait for a format call that is held, and gives up. The
// test then checks that giving up isn't final and that a later attempt mounts the group.
TEST_F(DiskCareTest, RetriesMountingAfterTheBackendWasBusyForTooLong) {
    SetHost({"s1", "s2", "h1", "h2"}, {{"s1", {"h1"}}});
    Start();
    CallGate::Hold("PexaInfo.FormatDiskGroup");
    // AddDisks() blocks inside the held format call. It therefore runs on a pool thread, because
    // on the test's own thread it would never get to the Release() below.
    Welmo::Service::GetApp()->GetThreadPool()->Post([this] {
        Ref<Ardel::Any> result;
        provider->AddDisks(Pexasvc::Disks({"s2", "h2"}).Get(), NewTask().Get(), result);
    });
    // Lets the posted work reach the held call, so that the backend is already busy when s1
    // disappears and returns.
    SimulatedClock::Settle();
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "s1"); });
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "s1"); });
    provider->HandleStorageEvent();
    // The provider tries to mount the group 100 s after the event, and gives up after another 240 s because the storage
    // backend is still busy.
    SimulatedClock::Advance((100 + 240 + 1) * kSecond);
    // Ends the formatting, so the new group s2 appears at once. The group s1 stays unmounted until
    // its next attempt, which must come within another 128 s.
    CallGate::Release("PexaInfo.FormatDiskGroup");
    SimulatedClock::Settle();
    EXPECT_EQ(ListMounted(), "s2 h2 ");
    SimulatedClock::Advance(128 * kSecond);
    EXPECT_EQ(ListMounted(), "s1 s2 h1 h2 ");
}

class RebuildTest : public DiskCareTest {
protected:
    // Pulls h3 after the start, so the tests begin with a group that lacks one disk. A plain
    // rebuild therefore turns it into "s1: h1 h2".
    RebuildTest() {
        SetHost({"s1", "h1", "h2", "h3"}, {{"s1", {"h1", "h2", "h3"}}});
        Start();
        ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h3"); });
    }
    /// Rebuilds the disk group whose cache disk has the name `ssd` or the storage uuid `uuid`. Returns an empty string
    /// if this succeeds. Otherwise returns the key of the fault's first message, and stores the text of its last
    /// message in `lastReason`.
    std::string Rebuild(const std::string& ssd, const std::string& uuid = "", const std::string& trim = "fullDisk") {
        try {
            provider->RebuildDiskGroup("evacuateAllData", {}, ssd, uuid, trim, task.Get(), "User");
            return "";
        } catch (const Ardel::MethodFault::Exception& e) {
            // A successful rebuild doesn't reset lastReason, so it is meaningful only after a
            // rebuild that returned a key.
            lastReason = e.GetFault()->faultMessages->back()->message.GetValueOr("");
            return e.GetFault()->faultMessages->front()->key;
        }
    }
    // Schedules a function to run after this time, while the test is waiting for a rebuild to end.
    static void Later(const std::function<void()>& function, int seconds = 10) {
        Ref<Welmo::System::ScheduledItem> item;
        // The function is captured by value, because the timer fires after Later() has returned
        // and its parameter may be gone by then.
        Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
            [function](Welmo::System::ScheduledItem*) { function(); }, seconds * kSecond, item);
    }
    // Cancels after the default 10 s, so the evacuation has to take longer than that for the
    // cancel to arrive while it runs.
    void CancelLater() {
        Later([this] { task->Cancel(); });
    }
    /// Runs the operation. Returns its fault as text, or an empty string if it succeeds.
    static std::string Try(const std::function<void()>& operation) {
        try {
            operation();
            return "";
        } catch (const Ardel::MethodFault::Exception& e) {
            // The text consists of the fault's type and the disk it concerns, such as
            // "PexaDiskFault h2", so tests can check both with one comparison.
            return Pexasvc::Describe(e.GetFault());
        }
    }

    // Shared by all rebuilds of a test, so a cancel during one rebuild still applies to the next.
    const Ref<Kor::Task> task = NewTask();
    std::string lastReason;
};

// The evacuation lasts 100 s and h1 vanishes after 10 s, when the rebuild has already begun. With
// h3 missing from the start, h2 is the one capacity disk left for the new group.
TEST_F(RebuildTest, OmitsDisksThatAreLostDuringTheRebuild) {
    ChangeHost([](Host& state) { state.evacuationSeconds = 100; });
    Later([] { ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h1"); }); });
    EXPECT_EQ(Rebuild("s1"), "");
    EXPECT_EQ(Groups(), "s1: h2");
}

TEST_F(RebuildTest, WaitsForDisksThatAreTemporarilyMissing) {
    for (const char* disk : {"s1", "h2"}) {
        for (const char* call : {"PexaInfoDisk.TrimDisks", "PexaInfo.FormatDiskGroup"}) {
            SCOPED_TRACE(std::string(disk) + " at " + call);
            // The function runs at the moment of the call, so the disk vanishes exactly when the
            // rebuild is about to trim or format. The four combinations cover the cache disk and a
            // capacity disk at both steps.
            CallGate::Fail(call, "", [disk] {
                ChangeHost([=](Host& state) { SimulatedHost::PullDisk(state, disk); });
                // The timer starts inside the failing call, so the disk is away for 50 s from that
                // moment, however long the earlier steps took. A rebuild that didn't wait would
                // lose h2, or the whole group if s1 is away.
                Later([disk] { ChangeHost([=](Host& state) { SimulatedHost::ReturnDisk(state, disk); }); }, 50);
            });
            EXPECT_EQ(Rebuild("s1"), "");
            EXPECT_EQ(Groups(), "s1: h1 h2");
        }
    }
}

TEST_F(RebuildTest, WaitsWhileTheBackendIsBusy) {
    ChangeHost([](Host& state) {
        for (const char* name : {"s2", "h4", "h5"}) {
            // The first letter of the name decides the kind of disk: s2 becomes an SSD, h4 and h5
            // don't.
            state.disks.push_back({.name = name, .size = 400'000'000'000, .ssd = name[0] == 's'});
        }
        SimulatedHost::FormatGroup(state, "s2", {"h4", "h5"});
    });
    CallGate::Delay("PexaInfoDisk.TrimDisks", "", 20 * kSecond);
    // Trimming takes 20 s, so after 10 s the rebuild is past its own evacuation and hasn't
    // formatted yet. The removal of h4 starts then and keeps the backend busy for 1000 s, which
    // the rebuild has to wait out.
    Later([&] {
        ChangeHost([](Host& state) { state.evacuationSeconds = 1000; });
        const Ref<Kor::Host::MaintenanceSpec> evacuation = Pexasvc::Evacuation();
        Ref<Ardel::Any> result;
        provider->RemoveDisk(Pexasvc::Disks({"h4"}).Get(), evacuation.Get(), {}, 0, NewTask().Get(), result);
    });
    EXPECT_EQ(Rebuild("s1"), "");
    EXPECT_EQ(Groups(), "s2: h5; s1: h1 h2");
}

// While the trim is delayed, the old group is gone and its disks look free to the rest of the
// provider. The test tries to take them in that gap, 10 s into a trim of 20 s.
TEST_F(RebuildTest, OtherOperationsCannotUseTheDisksMeanwhile) {
    CallGate::Delay("PexaInfoDisk.TrimDisks", "", 20 * kSecond);
    std::vector<std::string> refusals;
    Later([&] {
        // A failed ASSERT leaves just this lambda. The list of refusals then stays empty, so the
        // comparison after the rebuild fails too.
        ASSERT_EQ(Groups(), "");
        Ref<Ardel::Any> result;
        const Ref<PexaSystemProvider::Names> names(new PexaSystemProvider::Names{"h2"});
        const Ref<Kor::Pexa::Host::AddStoragePoolDiskSpec> pool(new Kor::Pexa::Host::AddStoragePoolDiskSpec);
        pool->GetDisks()->push_back(new Kor::Pexa::Host::StoragePoolDisk);
        pool->disks->front()->diskName = "h2";
        const auto mappings = Pexasvc::Mappings({Pexasvc::Mapping("s1", {"h1"})});
        // The order of these calls matches the expected list below. The second one asks for s1 and
        // h1, and its fault names s1; the others ask for h2.
        refusals = {Try([&] { provider->AddDisks(Pexasvc::Disks({"h2"}).Get(), nullptr, result); }),
                    Try([&] { provider->InitializeDisks(mappings.Get(), {}, nullptr, result); }),
                    Try([&] { provider->AddStoragePoolDisk(pool.Get(), nullptr, result); }),
                    Try([&] { provider->IssueWipeDisk(*names, NewTask().Get()); })};
        // This call reports no refusal here, so the unchanged empty list of groups is what shows
        // that it left the disks alone.
        provider->AddEligibleDisks(nullptr);
        EXPECT_EQ(Groups(), "");
    });
    EXPECT_EQ(Rebuild("s1"), "");
    EXPECT_EQ(refusals, (std::vector<std::string>{"PexaDiskFault h2", "PexaDiskFault s1", "PexaDiskFault h2",
                                                  "PexaDiskFault h2"}));
    EXPECT_EQ(Groups(), "s1: h1 h2");
    // The disks must be released when the rebuild ends: after the group is removed, creating it
    // from the same disks has to succeed.
    const auto mappings = Pexasvc::Mappings({Pexasvc::Mapping("s1", {"h1", "h2"})});
    Ref<Ardel::Any> result;
    provider->RemoveDiskMapping(mappings.Get(), nullptr, {}, "User", 0, NewTask().Get(), result);
    EXPECT_EQ(Try([&] { provider->InitializeDisks(mappings.Get(), {}, nullptr, result); }), "");
}

// Here the request arrives during the evacuation of 100 s, before the disks are out of their
// group. It must be checked again when its turn comes, or it would take disks that the rebuild
// still needs.
TEST_F(RebuildTest, RejectsRequestsForItsDisksThatWereWaitingForTheBackend) {
    ChangeHost([](Host& state) { state.evacuationSeconds = 100; });
    const auto mappings = Pexasvc::Mappings({Pexasvc::Mapping("s1", {"h1"})});
    std::string refusal;
    Later([&] {
        Ref<Pexasvc::DiskMapResults> claimed;
        refusal = Try([&] { Pexasvc::GetPexaManagerImpl()->InitializeDisks(mappings.Get(), {}, "", claimed); });
    });
    EXPECT_EQ(Rebuild("s1"), "");
    // This is read right after the rebuild, so the request must have been refused by then and not
    // still be waiting.
    EXPECT_EQ(refusal, "PexaDiskFault s1");
    EXPECT_EQ(Groups(), "s1: h1 h2");
}

TEST_F(RebuildTest, ReportsTheUnusedDisksIfTheGroupCannotBeCreatedAgain) {
    // Formatting fails so often that the rebuild has to give up, after the old group has already
    // been removed.
    CallGate::Fail("PexaInfo.FormatDiskGroup", "", 5, 0, 100);
    EXPECT_EQ(Rebuild("s1"), "orvanta.pexa.diskmgmt.msg.unexpectedError");
    EXPECT_EQ(Groups(), "");
    // The last message must name the disks that are left without a group. The missing h3 isn't
    // among them.
    EXPECT_TRUE(lastReason.ends_with("These disks are free now: s1, h1, h2")) << lastReason;
    // Once the disks have been reported as free, no delayed attempt may put them into a group
    // again, even 300 s later.
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(Groups(), "");
}

TEST_F(RebuildTest, LeavesARecordForTheNextDaemonAtShutdown) {
    CallGate::Fail("PexaInfo.FormatDiskGroup", "", 5, 0, 100);
    // Stops the provider while the rebuild is still trying to format, so the group is left
    // uncreated by a shutdown and not by the final failure.
    Later([&] { provider->Stop(); });
    EXPECT_EQ(Rebuild("s1"), "orvanta.pexa.diskmgmt.msg.unexpectedError");
    EXPECT_EQ(Groups(), "");
    // A new object takes the role of the next daemon, so the record must come from what the
    // stopped provider stored and not from its memory.
    const Ref<RebuildRecords> next(new RebuildRecords(Welmo::Service::Logger::sDefaultLogger));
    const std::vector<RebuiltGroup> left = next->ReadEarlier();
    ASSERT_EQ(left.size(), 1U);
    EXPECT_EQ(left.front().disks.size(), 3U);
}

// The record is needed just in case the rebuild is interrupted, so failing to write it must not
// stop the rebuild itself.
TEST_F(RebuildTest, ContinuesIfItsRecordCannotBeWritten) {
    const auto fail = [] { throw TekuSettingStore::SettingStoreException("disk full"); };
    CallGate::Fail("SettingStore.SetObject", "", fail);
    EXPECT_EQ(Rebuild("s1"), "");
    EXPECT_EQ(Groups(), "s1: h1 h2");

    // Now the record and the formatting both fail, and the provider stops. The next daemon has no
    // record to continue from, so the fault must tell the user which disks are free.
    CallGate::Fail("SettingStore.SetObject", "", fail);
    CallGate::Fail("PexaInfo.FormatDiskGroup", "", 5, 0, 100);
    Later([&] { provider->Stop(); });
    EXPECT_EQ(Rebuild("s1"), "orvanta.pexa.diskmgmt.msg.unexpectedError");
    EXPECT_TRUE(lastReason.ends_with("These disks are free now: s1, h1, h2")) << lastReason;
}

TEST_F(RebuildTest, KeepsTheLwbFormatOfAGroupWithAnAddedDisk) {
    // The state returned by Read() lives until the end of this expression, so the disk has to be
    // used here and its pointer must not be kept.
    const auto isEnabled = [] { return SimulatedHost::FindDisk(*World::Get().Read(), "s1")->lwb; };
    ChangeHost([](Host& state) {
        SimulatedHost::GetDisk(state, "s1").lwb = true;
        // The new disk leaves lwb at its default, while s1 has it set. Neither adding this disk
        // nor the rebuild may change the flag of s1.
        state.disks.push_back({.name = "h4", .size = 400'000'000'000});
    });
    Ref<Ardel::Any> result;
    provider->AddDisks(Pexasvc::Disks({"h4"}).Get(), nullptr, result);
    // Checked before the rebuild as well, so that a lost flag can be traced to the right
    // operation.
    EXPECT_TRUE(isEnabled());
    EXPECT_EQ(Rebuild("s1"), "");
    EXPECT_EQ(Groups(), "s1: h1 h2 h4");
    EXPECT_TRUE(isEnabled());
}

TEST_F(RebuildTest, OmitsDisksThatWereAlreadyMissing) {
    // Selects the group by the uuid of its cache disk and leaves the name empty, the other way to
    // call RebuildDiskGroup().
    EXPECT_EQ(Rebuild("", Uuid("s1")), "");
    EXPECT_EQ(Groups(), "s1: h1 h2");
    Ref<Kor::TaskInfo> info;
    task->GetInfo(info);
    EXPECT_EQ(info->progress.GetValue(), 100);
    EXPECT_EQ(CountCalls("PexaInfoDisk.TrimDisks s1"), 1);
}

// A failed trim must not leave the disks without a group. The rebuild goes on to format them and
// reports the error at the end.
TEST_F(RebuildTest, ReportsAFailedTrimAfterCreatingTheGroupAgain) {
    CallGate::Fail("PexaInfoDisk.TrimDisks", "", 5);
    EXPECT_EQ(Rebuild("s1"), "orvanta.pexa.diskmgmt.msg.unexpectedError");
    EXPECT_EQ(Groups(), "s1: h1 h2");
}

TEST_F(RebuildTest, CancelLeavesTheGroupUnchanged) {
    // Includes the missing h3, so comparing with this text also shows that a canceled rebuild
    // hasn't dropped it from the group.
    const std::string whole = Groups();
    ChangeHost([](Host& state) {
        // An evacuation can be stopped only in a cluster. Without this step the cancel would be
        // ignored, as in the next test.
        SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
        state.evacuationSeconds = 100;
    });
    CancelLater();
    EXPECT_EQ(Rebuild("s1", "", ""), "orvanta.pexa.diskmgmt.msg.unexpectedError");
    EXPECT_EQ(Groups(), whole);
    // The next rebuild uses the same task, which is already canceled.
    ChangeHost([](Host& state) { state.evacuationSeconds = 0; });
    // The evacuation now takes no time, so the rebuild must notice the earlier cancel by itself,
    // without a wait that could be interrupted.
    EXPECT_EQ(Rebuild("s1", "", ""), "orvanta.pexa.diskmgmt.msg.unexpectedError");
    EXPECT_EQ(Groups(), whole);
}

// The cancel arrives after 10 s of 100 s but can't stop the evacuation, so the rebuild must run to
// its normal end and not stop halfway.
TEST_F(RebuildTest, IgnoresACancelIfTheEvacuationCannotBeStopped) {
    ChangeHost([](Host& state) { state.evacuationSeconds = 100; });  // can't be stopped outside a cluster
    CancelLater();
    EXPECT_EQ(Rebuild("s1", "", ""), "");
    EXPECT_EQ(Groups(), "s1: h1 h2");
}

TEST_F(RebuildTest, RejectsGroupsThatCannotBeCreatedAgain) {
    EXPECT_EQ(Rebuild("s2"), "orvanta.pexa.diskmgmt.msg.cannotFindDiskMapping");
    // With h3 already gone, this removes the last capacity disks, so the group would have nothing
    // to be created from.
    ChangeHost([](Host& state) {
        SimulatedHost::PullDisk(state, "h1");
        SimulatedHost::PullDisk(state, "h2");
    });
    EXPECT_EQ(Rebuild("s1"), "orvanta.pexa.diskmgmt.msg.noCapacityDisks");
    // The capacity disks are still missing, yet the expected key changes. This shows that an
    // unsupported personality is reported before missing disks.
    ChangeHost([](Host& state) { state.personality = 2; });
    EXPECT_EQ(Rebuild("s1"), "orvanta.pexa.diskmgmt.msg.rebuildnotsupported");
    // The question marks stand for missing disks. The group still exists, so the refusals came
    // before anything was removed.
    EXPECT_EQ(Groups(), "s1: h1? h2? h3?");
}

/// A task of a host agent that doesn't respond to the first 11 calls.
class UnreachableTask : public HostAgent::Task {
public:
    UnreachableTask() : Task("trim", "trim", true, [] {}) {}
    void SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) override {
        // Compares the value before the decrement: calls 1 to 11 see 11 down to 1 and throw, and
        // call 12 sees 0 and sets the state.
        if (_failures-- > 0) throw Welmo::ConnectionException("gone");
        Task::SetState(state, result, fault);
    }

private:
    int _failures = 11;
};

// Two failures meet here: the trim is refused, and the agent can't be told so at first. The task
// must still end with the fault of the trim.
TEST_F(DiskCareTest, RefusedTrimFailsEvenIfTheHostAgentIsUnreachable) {
    Start();
    CallGate::Fail("PexaInfoDisk.TrimDisks", "", [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); });
    const Ref<Kor::Task> task(new UnreachableTask);
    const auto trim = [this](Kor::Task* running, Ref<Ardel::Any>&) {
        provider->TrimPexaDisks({}, "fullDisk", running);
    };
    PostTask(provider, task, {"TrimPexaDisks", trim, FinalRefresh::None}, nullptr);
    // Gives the provider time to repeat the failing SetState() calls until the twelfth one
    // succeeds.
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(Pexasvc::Describe(task), "SystemError");
}

class PoolQueryTest : public DiskCareTest {};

TEST_F(PoolQueryTest, ListsAbsentDisksAndUnmountsDisksByNameOrUuid) {
    ChangeHost([](Host& state) {
        state.personality = 2;
        for (const char* name : {"h1", "h2", "h3"}) SimulatedHost::AddToPool(state, name);
        SimulatedHost::PullDisk(state, "h2");
    });
    Start();
    const std::string uuid = Uuid("h2");
    const Ref<StoragePool::Infos> infos(new StoragePool::Infos);
    provider->QueryStoragePoolDisks(*infos);
    ASSERT_EQ(infos->size(), 3U);
    // The list keeps the order h1, h2, h3, so index 1 is the pulled h2. It has no device any more,
    // so its display name is made from its uuid.
    const auto& absent = *(*infos)[1];
    EXPECT_EQ(absent.disk->displayName.GetValue(), "Absent Pexa Disk (Pexa UUID:" + uuid + ")");
    EXPECT_EQ(absent.pexaUuid.GetValue(), uuid);
    EXPECT_FALSE(absent.isMounted.GetValue());
    EXPECT_EQ((*infos)[0]->diskType.GetValue(), "singleTier");
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h2"); });
    const Ref<StoragePool::Infos> returned(new StoragePool::Infos);
    provider->QueryStoragePoolDisks(*returned);
    ASSERT_EQ(returned->size(), 3U);
    // The same entry must now show the real device name, which proves that the query reads the
    // current state of the host.
    EXPECT_EQ(Pexasvc::GetCanonicalName((*returned)[1]->disk.Get()), "h2");

    const Ref<PexaSystemProvider::Names> names(new PexaSystemProvider::Names{"h1"});
    provider->UnmountStoragePoolDisksByName(*names, {}, true, "NoAction", "User", NewTask().Get());
    // The returned h2 is in the pool but hasn't been mounted again, so h3 is the only mounted disk
    // after h1 is unmounted.
    EXPECT_EQ(ListMounted(), "h3 ");
    const Ref<Kor::Pexa::Host::DeleteStoragePoolDiskSpec> specification(new Kor::Pexa::Host::DeleteStoragePoolDiskSpec);
    specification->GetDiskUuids()->push_back(Uuid("h3"));
    Ref<Ardel::Any> result;
    provider->UnmountStoragePoolDisk(specification.Get(), {}, false, "User", NewTask().Get(), result);
    EXPECT_EQ(ListMounted(), "");

    const Ref<Kor::Pexa::Host::UpdateStoragePoolDiskSpec> update(new Kor::Pexa::Host::UpdateStoragePoolDiskSpec);
    // By now h1 is unmounted, so this also checks that the format of an unmounted disk can be
    // updated by its uuid.
    update->GetDiskUuids()->push_back(Uuid("h1"));
    update->diskFormatVersion = 3L;
    provider->UpdateStoragePoolDisk(*update);
    EXPECT_EQ(SimulatedHost::FindDisk(*World::Get().Read(), "h1")->formatVersion, 3);
}

TEST_F(DiskCareTest, ScriptsOutsideTheDaemonDoNotFinishItsWipes) {
    const std::string now = Welmo::System::GetUtcDateTime().ToString();
    // The record has its completion time set to the present, so the wipe looks due when the
    // provider asks for it.
    KelmCtl::Pexa::PexaUtil::AddOrUpdateWipeDiskInfoToSettingStore(
        {.diskName = "h1", .startTime = now, .completionTime = now});
    provider = new PexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, false, {}, {});
    provider->Initialize();
    // Asks twice, because a first query that finished the wipe might still return "Wiping" and
    // show its effect only in the second.
    for (int i = 0; i < 2; ++i) {
        const Ref<DiskWipes::Statuses> statuses = provider->QueryWipeDiskStatus(DiskWipes::Names{"h1"});
        EXPECT_EQ(statuses->front()->wipeState.GetValue(), "Wiping");
        SimulatedClock::Advance(10 * kSecond);
    }
}

/// Runs an operation several times, and each time a different one of its platform calls fails. After each run, all
/// disks must be in their old state or all in their new state. If they are in their old state, repeating the operation
/// must succeed.
class DiskCareFailures : public DiskCareTest {
protected:
    using Operation = std::function<void()>;

    static std::string DescribeDisks() {
        std::string text;
        for (const auto state = World::Get().Read(); const SimulatedHost::Disk& disk : state->disks) {
            // Tests for the pool first, so a pool disk is described as such whatever IsClaimed()
            // returns. A mounted pool disk gives "h1 pool mounted; ".
            text += disk.name +
                    (disk.pool          ? " pool"
                     : disk.IsClaimed() ? " group"
                                        : " free") +
                    (disk.mounted ? " mounted; " : "; ");
        }
        return text;
    }
    void Run(const Operation& operation) {
        try {
            operation();
        } catch (const std::exception&) {
            // The operation may fail. The caller checks the resulting state of the disks.
        }
        // Lets delayed mounts and retries finish, so that the caller compares a settled state and
        // not one in transition.
        SimulatedClock::Advance(300 * kSecond);
    }
    // A first run without failures records the platform calls and the final state. Then the host
    // is reset for each injected failure, and the operation runs again.
    void FailEachCall(const SimulatedHost::World::Change& prepare, const Operation& operation) {
        Start();
        const Host fresh = *World::Get().Read();
        // The first reset removes leftover failures that would disturb the preparation. The second
        // drops the calls made while the provider settled, so the recorded list starts with the
        // operation.
        const auto begin = [&] {
            CallGate::Reset();
            ChangeHost([&](Host& state) {
                state = fresh;
                prepare(state);
            });
            SimulatedClock::Advance(300 * kSecond);
            CallGate::Reset();
        };
        begin();
        const std::string before = DescribeDisks();
        Run(operation);
        const std::vector<std::string> calls = CallGate::Calls();
        const std::string after = DescribeDisks();
        // If the operation changed nothing, the old and new states would be equal and the checks
        // below couldn't detect a missing effect.
        ASSERT_NE(before, after);
        Pexasvc::FailEachOf(calls, [&](const Operation& inject) {
            begin();
            inject();
            Run(operation);
            const std::string found = DescribeDisks();
            EXPECT_TRUE(found == before || found == after) << found;
            if (found == before) {
                // Repeats without begin(), so the operation must succeed from whatever state the
                // failed run left behind in the provider.
                Run(operation);
                EXPECT_EQ(DescribeDisks(), after);
            }
        });
    }
};

TEST_F(DiskCareFailures, RecoversFromEachFailureWhileUnmountingAPoolDisk) {
    FailEachCall(
        [](Host& state) {
            state.personality = 2;
            SimulatedHost::AddToPool(state, "h1");
        },
        [&] {
            const Ref<PexaSystemProvider::Names> names(new PexaSystemProvider::Names{"h1"});
            provider->UnmountStoragePoolDisksByName(*names, {}, false, "EvacuateAllData", "User", NewTask().Get());
        });
}

// The storage event just schedules the mount, which follows about 100 s later. The mount and its
// injected failures therefore fall into the 300 s that Run() lets pass.
TEST_F(DiskCareFailures, RecoversFromEachFailureWhileMountingAReturnedDisk) {
    FailEachCall(
        [](Host& state) {
            state.personality = 2;
            SimulatedHost::AddToPool(state, "h1");
            SimulatedHost::PullDisk(state, "h1");
            SimulatedHost::ReturnDisk(state, "h1");
        },
        [&] { provider->HandleStorageEvent(); });
}

// The remaining disks look the same before and after a rebuild, so the pulled h3 provides the
// difference that FailEachCall() requires. Each run gets a new task, so no state carries over from
// an earlier one.
TEST_F(DiskCareFailures, RecoversFromEachFailureWhileRebuildingADiskGroup) {
    FailEachCall(
        [](Host& state) {
            SimulatedHost::FormatGroup(state, "s1", {"h1", "h2", "h3"});
            SimulatedHost::PullDisk(state, "h3");
        },
        [&] { provider->RebuildDiskGroup("evacuateAllData", {}, "s1", "", "fullDisk", NewTask().Get(), "User"); });
}

}  // namespace
}  // namespace Hostsvc
