/*
 * Tests the provider's disk removal, task progress, callbacks and notifications on a simulated
 * host with a simulated clock, so that long evacuations end quickly and times can be compared
 * exactly. A typical test changes the host, schedules an interfering action with a timer, and then
 * calls a blocking operation. Faults are turned into text, and the remaining disk groups show what
 * the operation really did. The fixture's task and result are shared by successive operations, so
 * a test must replace a canceled task before it continues.
 */
#include "provider/host_system/provider.h"

#include <algorithm>
#include <functional>

#include "platform/runtime/thread.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/agent_connection/task_progress.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Ardel::MethodFault;
using Kor::Pexa::Host::DiskMapResult;
using Kor::Pexa::Host::DiskResult;
using Pexasvc::Describe;
using Pexasvc::Disks;
using Pexasvc::Mapping;
using Pexasvc::Mappings;
using Pexasvc::NewTask;
using SimulatedHost::Host;
using Welmo::CallGate;
using Welmo::Ref;

// Clock values and timer delays are in microseconds, but the timeouts passed to the provider are
// in seconds.
constexpr std::int64_t kSecond = 1'000'000;

/// A provider on a simulated host with the disk group s1: h1 h2 h3. Evacuating the data of one disk takes 100 s.
class ProviderTest : public Pexasvc::BackendTest {
protected:
    ProviderTest() {
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        CreatePexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, true, {}, {}, provider);
        SetHost({"s1", "h1", "h2", "h3"}, {{"s1", {"h1", "h2", "h3"}}});
        ChangeHost([](Host& state) { state.evacuationSeconds = 100; });
        evacuateAll = Pexasvc::Evacuation();
        task = NewTask();
    }
    ~ProviderTest() override { provider->Stop(); }

    static Ref<Kor::TaskInfo> GetInfo(Kor::Task& task) {
        Ref<Kor::TaskInfo> info;
        task.GetInfo(info);
        return info;
    }
    /// Runs the operation. Returns its fault as text, or an empty string if it succeeds.
    static std::string Run(const std::function<void()>& operation) {
        // Catches method faults only. Other exceptions pass through to the caller.
        try {
            operation();
            return "";
        } catch (const MethodFault::Exception& e) {
            return Describe(e.GetFault());
        }
    }
    // Blocks until the removal ends, using the fixture's task and storing the outcome in `result`.
    // A timeout of 0 sets no limit: in the progress test, two disks take 200 s and the removal
    // still succeeds.
    std::string RemoveDisks(const std::vector<std::string>& names, int timeoutSeconds = 0) {
        return Run([&] {
            provider->RemoveDisk(Disks(names).Get(), evacuateAll.Get(), {}, timeoutSeconds, task.Get(), result);
        });
    }
    /// Schedules a function to run after this time, while the test is waiting for an operation to end.
    void RunAfter(std::int64_t micros, const std::function<void()>& function) {
        // The function is copied into the timer, but whatever it captured by reference must live
        // until the timer fires. `scheduled` keeps the latest timer only. Earlier ones still fire,
        // as the 19 timers of the progress test show.
        Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
            [function](Welmo::System::ScheduledItem*) { function(); }, micros, scheduled);
    }

    Ref<PexaSystemProvider> provider;
    Ref<Kor::Host::MaintenanceSpec> evacuateAll;
    Ref<Kor::Task> task;
    Ref<Ardel::Any> result;
    Ref<Welmo::System::ScheduledItem> scheduled;
};

TEST_F(ProviderTest, CancelStopsARemovalAfterTheCurrentDisk) {
    // The cancel at 10 s falls into the evacuation of h1, which lasts until 100 s. h1 is still
    // removed, and h2 is never started.
    RunAfter(10 * kSecond, [&] { task->Cancel(); });
    EXPECT_EQ(RemoveDisks({"h1", "h2"}), "RequestCanceled");
    EXPECT_EQ(Groups(), "s1: h2 h3");
    EXPECT_FALSE(result);

    // The cancel must not affect the next operation. That operation ends 1 s before its timeout, and this timeout must
    // not affect the operation after it.
    task = NewTask();
    EXPECT_EQ(RemoveDisks({"h2"}, 101), "");
    EXPECT_EQ(Groups(), "s1: h3");
    task = NewTask();
    // Puts h1 back, so that the last removal runs for another 100 s. A timeout left over from the
    // previous operation would be due after 1 s and would hit it.
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s1", {"h1"}); });
    EXPECT_EQ(RemoveDisks({"h1"}), "");
}

TEST_F(ProviderTest, CancelStopsARemovalThatWaitsForAnotherOperation) {
    ChangeHost([](Host& state) {
        for (const char* name : {"s2", "h4"}) {
            // The first letter selects the type: s2 becomes an SSD and h4 a capacity disk.
            state.disks.push_back({.name = name, .size = 400'000'000'000, .ssd = name[0] == 's'});
        }
        state.formatSeconds = 50;
    });
    Ref<Welmo::System::ScheduledItem> adding;
    // Adds the disks on a pool thread, because this thread must be free to start the removal
    // meanwhile.
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [&](Welmo::System::ScheduledItem*) {
            Ref<Ardel::Any> added;
            provider->AddDisks(Disks({"s2", "h4"}).Get(), nullptr, added);
        },
        0, adding);
    // Gives the addition a head start of 1 s. The cancel then comes at 11 s, while the formatting,
    // which takes at least 50 s, still keeps the removal waiting. The addition itself must
    // complete.
    Welmo::Clock::Sleep(kSecond);
    RunAfter(10 * kSecond, [&] { task->Cancel(); });
    EXPECT_EQ(RemoveDisks({"h1"}), "RequestCanceled");
    EXPECT_EQ(Groups(), "s1: h1 h2 h3; s2: h4");
}

TEST_F(ProviderTest, RemovesNothingIfTheTaskIsAlreadyCanceled) {
    task->Cancel();
    EXPECT_EQ(RemoveDisks({"h1"}), "RequestCanceled");
    EXPECT_EQ(Groups(), "s1: h1 h2 h3");
}

TEST_F(ProviderTest, TimeoutStopsARemovalAfterTheCurrentDisk) {
    // The 20 s run out during the first evacuation. As with a cancel, h1 is finished, and the
    // timeout is reported before h2 is touched.
    EXPECT_EQ(RemoveDisks({"h1", "h2"}, 20), "Timedout");
    EXPECT_EQ(Groups(), "s1: h2 h3");
}

TEST_F(ProviderTest, RejectsASecondEvacuationAtTheSameTime) {
    std::string second;
    // Starts 10 s into the evacuation of h1. Unlike a removal during an addition, this request is
    // rejected instead of waiting. It has its own task and result, so it can't disturb those of
    // the first removal.
    RunAfter(10 * kSecond, [&] {
        second = Run([&] {
            Ref<Ardel::Any> none;
            provider->RemoveDiskMapping(Mappings({Mapping("s1", {"h1"})}).Get(), evacuateAll.Get(), {}, "User", 0,
                                        NewTask().Get(), none);
        });
    });
    EXPECT_EQ(RemoveDisks({"h1"}), "");
    EXPECT_EQ(second, "PexaFault: kor.quayd.pexaDecommissioning.concurrentDecom");
    EXPECT_EQ(Groups(), "s1: h2 h3");
}

TEST_F(ProviderTest, TriesToRemoveAllDisksAndReportsTheFaultOfEach) {
    CallGate::Fail("PexaInfoDisk.RemoveCapacityDisk", "h1", [](std::string_view disk) {
        throw HostCtl::Lib::Pexa::PexaStorageException("busy", std::string(disk));
    });
    // The failure of h1 doesn't keep h2 from being removed. A single fault is reported as
    // SystemError, whereas the two faults below are combined into one PexaFault.
    EXPECT_EQ(RemoveDisks({"h1", "h2"}), "SystemError");
    EXPECT_EQ(Groups(), "s1: h1 h3");

    CallGate::Fail(
        "PexaInfoDisk.RemoveCapacityDisk", "",
        [](std::string_view disk) { throw HostCtl::Lib::Pexa::PexaStorageException("busy", std::string(disk)); }, 0, 2);
    try {
        // Calls the provider directly, because the test needs the fault object with its messages
        // and not just its text. The messages follow the order of the request.
        provider->RemoveDisk(Disks({"h1", "h3"}).Get(), evacuateAll.Get(), {}, 0, task.Get(), result);
        FAIL();
    } catch (const Kor::Fault::PexaFault::Exception& e) {
        const auto& messages = *e.GetFault()->faultMessages;
        ASSERT_EQ(messages.size(), 2U);
        EXPECT_NE(messages[0]->ToString().find("\"h1\""), std::string::npos) << messages[0]->ToString();
        EXPECT_NE(messages[1]->ToString().find("\"h3\""), std::string::npos);
    }
}

TEST_F(ProviderTest, ReturnsTheStateOfRemovedDisks) {
    EXPECT_EQ(RemoveDisks({"h1"}), "");
    // The cast returns null if the result is missing or has another type, so the pointer is
    // checked before it is used.
    const auto* results = dynamic_cast<Ardel::DataArray<DiskResult>*>(result.Get());
    ASSERT_TRUE(results != nullptr && results->size() == 1);
    EXPECT_EQ(results->front()->state, DiskResult::STATE_ELIGIBLE);

    // The removal also succeeds if the host can't use the disk again afterward.
    ChangeHost([](Host& state) {
        SimulatedHost::FormatGroup(state, "s1", {"h1"});
        // The index is 1 because the fixture lists s1 before h1.
        state.disks[1].usb = true;  // h1 becomes a USB disk, which the host can't use
    });
    EXPECT_EQ(RemoveDisks({"h1"}), "");
    // The next removal replaces `result`, and the old pointer may then dangle, so the cast is
    // repeated after each removal.
    results = dynamic_cast<Ardel::DataArray<DiskResult>*>(result.Get());
    EXPECT_EQ(results->front()->state, DiskResult::STATE_INELIGIBLE);
    EXPECT_FALSE(results->front()->error);

    // Reads the UUID while the disk is still present. The request then names the pulled disk by
    // this UUID, and the result must contain the same one.
    const std::string uuid = Uuid("h2");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h2"); });
    EXPECT_EQ(RemoveDisks({"pexa:" + uuid}), "");
    results = dynamic_cast<Ardel::DataArray<DiskResult>*>(result.Get());
    EXPECT_EQ(results->front()->pexaUuid.GetValue(), uuid);
    EXPECT_EQ(Groups(), "s1: h3");
}

TEST_F(ProviderTest, RejectsAnUnknownEvacuationMode) {
    // The mode is rejected before a disk is touched. Changing the specification doesn't affect
    // other tests, because each has its own fixture.
    evacuateAll->pexaMode->objectAction = "evacuateMost";
    EXPECT_EQ(RemoveDisks({"h1"}), "InvalidArgument");
    EXPECT_EQ(Groups(), "s1: h1 h2 h3");
}

TEST_F(ProviderTest, UnmountReturnsItsResultsEvenIfItThrowsAFault) {
    // The host has no s2 or h4, so the second mapping fails while the first succeeds. The results
    // keep the order of the request, with one entry for each mapping.
    const auto mappings = Mappings({Mapping("s1", {"h1", "h2", "h3"}), Mapping("s2", {"h4"})});
    EXPECT_NE(Run([&] {
                  provider->UnmountDiskMappingEx(mappings.Get(), evacuateAll.Get(), {}, 0, "User", task.Get(), result);
              }),
              "");
    const auto* results = dynamic_cast<Ardel::DataArray<DiskMapResult>*>(result.Get());
    ASSERT_TRUE(results != nullptr && results->size() == 2);
    EXPECT_FALSE((*results)[0]->error);
    EXPECT_TRUE((*results)[1]->error);
    EXPECT_EQ(Groups(), "s1: h1 h2 h3 (unmounted)");
}

TEST_F(ProviderTest, ProgressIncreasesWithEachDiskButStaysBelow100Percent) {
    std::vector<int> shown;
    // Samples the progress at 10, 20, ... 190 s of a removal that takes 200 s. Index n belongs to
    // second (n + 1) * 10, so shown[4] is taken at 50 s, and shown[9] at 100 s, when about half of
    // the work is done.
    for (int i = 1; i < 20; i++) {
        RunAfter(i * 10 * kSecond, [&] { shown.push_back(GetInfo(*task)->progress.GetValueOr(0)); });
    }
    EXPECT_EQ(RemoveDisks({"h1", "h2"}), "");
    ASSERT_EQ(shown.size(), 19U);
    EXPECT_TRUE(std::is_sorted(shown.begin(), shown.end()));
    EXPECT_LT(shown[4], shown[9]);
    EXPECT_GE(shown[9], 45);
    EXPECT_LE(shown.back(), 99);
}

TEST_F(ProviderTest, ProgressNeverDecreases) {
    const Ref<TaskProgress> progress(new TaskProgress(Welmo::Service::Logger::sDefaultLogger));
    const Ref<Kor::Task> other = Pexasvc::NewTask();
    // The report of 30 after 40 must leave 40 visible, and 50 raises it again. The second task
    // stays at 10 throughout, which shows that the highest value is kept for each task separately.
    for (const auto& [reported, shown] : {std::pair{40, 40}, {30, 40}, {50, 50}}) {
        progress->Post(task, 1, 0, reported);
        progress->Post(other, 1, 0, 10);
        // Waits until the posted reports have been applied. Without this, the checks could see the
        // previous values.
        progress->Settle();
        EXPECT_EQ(Pexasvc::Describe(task), "running " + std::to_string(shown));
        EXPECT_EQ(Pexasvc::Describe(other), "running 10");
    }
}

TEST_F(ProviderTest, SettleDoesNotWaitForReportsThatWereDroppedAtShutdown) {
    const Ref<TaskProgress> progress(new TaskProgress(Welmo::Service::Logger::sDefaultLogger));
    Welmo::System::ThreadPool& pool = *Welmo::Service::GetApp()->GetThreadPool();
    // Occupies the progress queue for 1000 s, so that whatever Settle() waits for is stuck behind
    // this item.
    pool.GetWorkQueue({"TaskProgress"})->Post([] { Welmo::Clock::Sleep(1000 * kSecond); });
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    Welmo::System::Thread ending("ending", [&] { progress->Settle(); });
    // Lets the thread reach its wait before the pool shuts down, without moving the clock. The
    // unchanged time at the end proves that nobody sat out the 1000 s.
    Welmo::Test::SimulatedClock::Settle();
    pool.Shutdown();
    ending.Join();
    EXPECT_EQ(Welmo::Clock::MonotonicMicros(), start);
}

// Doesn't use ProviderTest, whose constructor already creates a provider. Here, the creation
// itself has to fail.
class ProviderCallbacks : public Pexasvc::BackendTest {};

TEST_F(ProviderCallbacks, AreRemovedEvenIfTheKernelRefusesCalls) {
    const auto fail = [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); };
    Ref<PexaSystemProvider> provider;
    const auto create = [&] {
        CreatePexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, true, {}, {}, provider);
    };
    // The creation fails at a different call in each round, and no callback may remain after
    // either, since there is no provider left to serve it.
    for (const char* call : {"PexaInfoDisk.SetDiskOpEnqueuer", "PexaInfoDisk.SetWipeStoragePoolDisksCallback"}) {
        CallGate::Fail(call, "", fail);
        EXPECT_THROW(create(), HostCtl::Lib::Pexa::PexaCtlException);
        EXPECT_FALSE(KelmCtl::Pexa::PexaInfoDisk::diskOpProgFun);
    }
    create();
    EXPECT_TRUE(KelmCtl::Pexa::PexaInfoDisk::diskOpProgFun);

    CallGate::Fail("PexaInfoDisk.SetDiskOpEnqueuer", "", fail);
    // Releasing the provider removes its callbacks. The refused call must neither let an exception
    // escape nor leave the function set.
    provider = nullptr;
    EXPECT_FALSE(KelmCtl::Pexa::PexaInfoDisk::diskOpProgFun);
}

TEST_F(ProviderTest, SendsThrottledNotificationsAtOnceAndThenOncePerInterval) {
    int runs = 0;
    const auto notify = [&] { provider->QueueThrottledNotify("tag", [&] { runs++; }, 30); };
    notify();
    Welmo::Test::SimulatedClock::Settle();
    EXPECT_EQ(runs, 1);
    // These four calls fall into the interval of the first one and are merged into a single run.
    // At 29 s it is still pending, and at 329 s it has happened once. The interval is over by
    // then, so the last call runs at once.
    for (int i = 0; i < 4; i++) notify();
    Welmo::Test::SimulatedClock::Advance(29 * kSecond);
    EXPECT_EQ(runs, 1);
    Welmo::Test::SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(runs, 2);
    notify();
    Welmo::Test::SimulatedClock::Settle();
    EXPECT_EQ(runs, 3);
}

TEST_F(ProviderTest, AllowsANewNotificationWhileAnOldOneIsDestroyed) {
    int runs = 0;
    const auto count = [&] { runs++; };
    const auto queueOther = [&](void*) { provider->QueueThrottledNotify("other", count, 30); };
    // A shared_ptr calls its deleter even for a null pointer, once its last copy is gone.
    // Destroying this notification therefore queues another one from inside the provider, which
    // would hang if the provider held a non-recursive lock at that time. The callback also throws
    // an int, which a handler for std::exception wouldn't catch.
    provider->QueueThrottledNotify("tag", [last = std::shared_ptr<void>(nullptr, queueOther)] { throw 1; }, 30);
    Welmo::Test::SimulatedClock::Advance(50 * kSecond);
    EXPECT_EQ(runs, 1);

    provider->QueueThrottledNotify("other", count, 30);
    // Stop() must discard the notification that was just queued. The 60 s afterward are twice its
    // interval, so a surviving one would show up in `runs`.
    provider->Stop();
    Welmo::Test::SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(runs, 1) << "a notification was sent after Stop()";
}

TEST_F(ProviderTest, RejectsADedupStoreOnAHostWithoutAStoragePool) {
    // This operation returns normally and stores its fault in the task, so the test reads the
    // task's state instead of catching an exception.
    provider->CreateDedupStore("52e1f7a0-0000-0000-0000-000000000001", task.Get());
    const auto info = GetInfo(*task);
    EXPECT_EQ(info->state, PexaTaskSvcLib::TASK_ERROR);
    EXPECT_NE(info->error->ToString().find("not allowed on a not PEXAKRENN-enabled host"), std::string::npos);
}

}  // namespace
}  // namespace Hostsvc
