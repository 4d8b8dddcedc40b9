#include "provider/disks/disk_decommission.h"

#include "platform/kernel_control/decommission.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using SimulatedHost::Host;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kDisk = "0d000000-0000-0000-0000-000000000001";
const std::string kOther = "0d000000-0000-0000-0000-000000000002";
constexpr std::uint32_t kMoving = 3;

/// The tests play the role of the kernel: they evacuate the disk kDisk, and write its decommissioning record.
class DiskDecommissionTest : public Pexasvc::BackendTest {
protected:
    DiskDecommissionTest() {
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            state.options["PexaDecomAbortWaitTime"] = 60;
        });
        Quilm::Test::OpenClient();
        subscription.Subscribe(OwnEntries(QUILM_TYPE_DISK_DECOM_STATE),
                               [this](const EntryEvent& event) { records->QUILMDiskDecommEntryUpdate(event); });
        records->Begin(operation);
        SimulatedClock::Settle();
    }
    ~DiskDecommissionTest() override {
        CallGate::Reset();
        records->Stop();
        subscription.Unsubscribe();
        SimulatedClock::Settle();
    }

    static PEXAUUID ToUuid(const std::string& text) {
        PEXAUUID uuid{};
        PexaUuidFromText(text, uuid);
        return uuid;
    }
    static void Write(const std::string& disk, std::uint32_t phase, std::uint32_t errorCode = 0,
                      std::uint32_t evacuationReason = 0) {
        QuilmDecomStateEntry record{};
        record.decomState = phase;
        record.errorCode = errorCode;
        record.evacReason = evacuationReason;
        PublishDecomStateEntry(QUILM_TYPE_DISK_DECOM_STATE, ToUuid(disk), record, Ref<QUILMContext>(new QUILMContext),
                               Logger::sDefaultLogger);
    }
    /// Returns the phase in the disk's decommissioning record, or -1 if there is no record.
    static int GetPhase(const std::string& disk) {
        int phase = -1;
        VisitDecommissionEntries(OwnEntries(QUILM_TYPE_DISK_DECOM_STATE), *Logger::sDefaultLogger,
                                 [&](const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record) {
                                     if (entry.uuid == ToUuid(disk)) phase = static_cast<int>(record.decomState);
                                     return true;
                                 });
        return phase;
    }
    std::string GetReason() const { return Pexasvc::Describe(operation->GetReason().Get()); }

    const Ref<DiskDecommission> records{new DiskDecommission(Logger::sDefaultLogger)};
    const Ref<DiskEvacuation> operation{new DiskEvacuation(Logger::sDefaultLogger)};
    EntrySubscription subscription;
};

TEST_F(DiskDecommissionTest, CancelsOnlyTheCurrentDiskEvenInOldClusters) {
    Write(kOther, kMoving, 0, 1);  // the kernel evacuates a broken disk by itself
    struct Case {
        std::uint32_t diskVersion, formatVersion;
        int phase;
    };
    for (const Case& c : {Case{7, 0, 9}, Case{6, 7, 9}, Case{6, 6, 0}}) {
        ChangeHost([&](Host& state) {
            state.maxDiskVersion = c.diskVersion;
            state.formatVersion = c.formatVersion;
        });
        Write(kDisk, kMoving);
        const Ref<DiskEvacuation> next(new DiskEvacuation(Logger::sDefaultLogger));
        next->BeginDisk(kDisk);
        next->CancelDiskDecommission();
        EXPECT_EQ(GetPhase(kDisk), c.phase);
        next->EndDisk();
        next->End();
    }
    EXPECT_EQ(GetPhase(kOther), kMoving);
}

TEST_F(DiskDecommissionTest, RepeatsACancelUntilTheKernelReacts) {
    Write(kDisk, DECOM_FAILED);  // left by an earlier attempt
    operation->BeginDisk(kDisk);
    operation->CancelDiskDecommission();
    operation->StopDiskDecommissionOnTimeout();
    EXPECT_EQ(GetReason(), "RequestCanceled");
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), DECOM_FAILED);

    CallGate::Fail("QUILM_UpdateEntry", "DISK_DECOM_STATE", KELM_TIMEOUT, 1);
    Write(kDisk, kMoving);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(GetPhase(kDisk), kMoving);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(GetPhase(kDisk), DECOM_CANCEL_REQUESTED);
    Write(kDisk, kMoving);  // an update that the kernel sent before it noticed the cancel
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(GetPhase(kDisk), DECOM_CANCEL_REQUESTED);
    Write(kDisk, DECOM_CLEANING_UP);
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), DECOM_CLEANING_UP);
}

TEST_F(DiskDecommissionTest, IgnoresCancelsOfEndedOperations) {
    operation->BeginDisk(kDisk);
    Write(kDisk, kMoving);
    SimulatedClock::Settle();
    // The directory accepts the cancel only after the kernel has already finished the disk.
    CallGate::Fail("QUILM_UpdateEntry.completion", "", KELM_EXISTS, 0, 3);
    Ref<Welmo::System::ScheduledItem> item;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [this](Welmo::System::ScheduledItem*) { operation->CancelDiskDecommission(); }, kSecond, item);
    SimulatedClock::Advance(2 * kSecond);
    PexaUtil::DeleteDiskDecomEntry(kDisk);
    operation->EndDisk();
    operation->End();
    EXPECT_EQ(GetPhase(kDisk), -1);

    Write(kDisk, kMoving);
    operation->CancelDiskDecommission();
    operation->StopDiskDecommissionOnTimeout();
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), kMoving);
}

TEST_F(DiskDecommissionTest, DoesNotWaitForTheDirectoryDuringShutdown) {
    operation->BeginDisk(kDisk);
    Write(kDisk, kMoving);
    CallGate::Fail("QUILM_UpdateEntry.completion", "", KELM_EXISTS, 0, 100);
    Ref<Welmo::System::ScheduledItem> item;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [this](Welmo::System::ScheduledItem*) { records->Stop(); }, kSecond, item);
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    operation->CancelDiskDecommission();
    operation->EndDisk();
    operation->End();
    EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, kSecond);
}

TEST_F(DiskDecommissionTest, StopsAnOperationThatMakesNoProgress) {
    struct Case {
        const char* name;
        std::function<void(DiskEvacuation& operation)> sign;
        const char* reason;
    };
    for (const Case& c : {
             Case{"the disk's record changes", [](auto&) { Write(kDisk, kMoving); }, ""},
             Case{"events were lost", [](auto&) { Quilm::Directory::Get().LoseEvents(ToUuid(kCluster)); }, ""},
             Case{"another disk's record changes", [](auto&) { Write(kOther, kMoving); }, ""},
             Case{"another disk's record is deleted", [](auto&) { PexaUtil::DeleteDiskDecomEntry(kOther); },
                  "Timedout"},
             Case{"the disk's record is deleted", [](auto&) { PexaUtil::DeleteDiskDecomEntry(kDisk); }, ""},
             Case{"the kernel has refused the disk", [](DiskEvacuation& operation) { operation.EndDisk(); }, ""},
         }) {
        SCOPED_TRACE(c.name);
        records->End();
        const Ref<DiskEvacuation> next(new DiskEvacuation(Logger::sDefaultLogger));
        records->Begin(next);
        next->BeginDisk(kDisk);
        Write(kOther, kMoving);
        Write(kDisk, kMoving);
        for (int i = 0; i < 3; ++i) {
            SimulatedClock::Advance(50 * kSecond);
            c.sign(*next);
        }
        const Ref<Ardel::MethodFault> reason = next->GetReason();
        EXPECT_EQ(Pexasvc::Describe(reason.Get()), c.reason);
        if (reason) {
            ASSERT_TRUE(reason->faultMessages);
            EXPECT_EQ(reason->faultMessages->front()->message.GetValueOr(""),
                      "The storage kernel has shown no progress for 60 seconds while it moved data off the disk with "
                      "storage uuid " +
                          kDisk);
        }
        next->End();
    }
}

struct Stage {
    std::uint32_t phase;
    int seconds;
    std::uint32_t errorCode = 0;
    std::uint32_t evacuationReason = 0;
};

TEST_F(DiskDecommissionTest, DeletesStuckRecords) {
    struct Case {
        const char* name;
        std::vector<Stage> stages;
        int deletedAfter;  // seconds after the last stage; negative if the record is kept
    };
    for (const Case& c : {
             Case{"failed", {{DECOM_FAILED, 0}}, 130},
             Case{"failed with an error that allows deletion", {{DECOM_FAILED, 0, 0xbad0032}}, 0},
             Case{"failed after a clean-up", {{DECOM_CLEANING_UP, 100}, {DECOM_FAILED, 0}}, 10},
             Case{"failed, then tried again and failed again",
                  {{DECOM_FAILED, 100}, {kMoving, 20}, {DECOM_FAILED, 0}},
                  140},
             Case{"cleaned up indefinitely", {{DECOM_CLEANING_UP, 0}}, 610},
             Case{"canceled, but the kernel doesn't react", {{DECOM_CANCEL_REQUESTED, 0}}, 610},
             Case{"evacuated by the kernel itself", {{DECOM_FAILED, 0, 0, 1}}, -1},
             Case{"moving", {{kMoving, 0}}, -1},
         }) {
        SCOPED_TRACE(c.name);
        for (const Stage& stage : c.stages) {
            Write(kDisk, stage.phase, stage.errorCode, stage.evacuationReason);
            SimulatedClock::Advance(stage.seconds * kSecond);
        }
        int seconds = 0;
        while (GetPhase(kDisk) >= 0 && seconds < 2000) {
            SimulatedClock::Advance(10 * kSecond);
            seconds += 10;
        }
        EXPECT_EQ(seconds, c.deletedAfter < 0 ? 2000 : c.deletedAfter);
        PexaUtil::DeleteDiskDecomEntry(kDisk);
        SimulatedClock::Advance(20 * kSecond);
    }
    Write(kDisk, kMoving);
    Write(kOther, DECOM_FAILED);
    SimulatedClock::Advance(140 * kSecond);
    EXPECT_EQ(GetPhase(kOther), -1) << "the stuck record was hidden by that of a disk that is being evacuated";
}

TEST_F(DiskDecommissionTest, DeletesAnOldCancelWhenTheHostReturnsToItsCluster) {
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    operation->BeginDisk(kDisk);
    Write(kDisk, kMoving);
    operation->CancelDiskDecommission();
    ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, kCluster); });
    operation->EndDisk();
    records->End(operation->End());
    ChangeHost([](Host& state) { SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1); });
    EXPECT_EQ(GetPhase(kDisk), DECOM_CANCEL_REQUESTED);
    records->QUILMDiskDecommEntryUpdate({nullptr, ToUuid(kCluster), KELM_IS_ENABLED});
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), -1);
}

TEST_F(DiskDecommissionTest, MeasuresTheTimeOfEachStuckRecordSeparately) {
    Write(kDisk, DECOM_CLEANING_UP);
    SimulatedClock::Advance(115 * kSecond);
    PexaUtil::DeleteDiskDecomEntry(kDisk);
    SimulatedClock::Settle();
    Write(kDisk, DECOM_FAILED);
    Write(kOther, DECOM_FAILED);
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), DECOM_FAILED);
    CallGate::Fail("PexaUtil.DeleteDiskDecomEntry", "", [] { throw Welmo::Exception("refused"); });
    SimulatedClock::Advance(20 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), DECOM_FAILED);
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(GetPhase(kDisk), -1);
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(GetPhase(kOther), DECOM_FAILED);
    SimulatedClock::Advance(20 * kSecond);
    EXPECT_EQ(GetPhase(kOther), -1);
}

}  // namespace
}  // namespace Hostsvc
