/*
 * Checks retries, timeouts, shutdown and late completions of directory updates against a simulated
 * directory. The tests run on a simulated clock, so they can expect exact durations such as 30 s
 * or 60 s. Delays are created by functions that sleep on the directory's queue and hold up the
 * completions behind them, while CallGate chooses the status of a completion or suppresses it.
 */
#include "provider/directory/pending_call.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"

namespace Hostsvc {
namespace {

using namespace Quilm::Test;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;

// Provides a directory that has joined kCluster as kThisNode, and one context that the updates of
// a test share, so that a test can see what one update leaves behind for the next.
class PendingCallTest : public testing::Test {
protected:
    PendingCallTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
    }
    // Leaves the header's payloadLength at zero, because QuilmUpdateEntry() sets it to 3 in its
    // copy.
    KELM_ReturnStatus Update() const {
        QUILMEntryHeader header{};
        header.typeByte = QUILM_TYPE_NODE_DECOM_STATE;
        header.uuid = header.owner = kThisNode;
        return QuilmUpdateEntry(header, {1, 2, 3}, context, Welmo::Service::Logger::sDefaultLogger);
    }
    static std::ptrdiff_t CountUpdates() {
        // The space at the end of the prefix keeps longer names such as
        // "QUILM_UpdateEntry.completion" out of the count.
        return std::ranges::count_if(CallGate::Calls(),
                                     [](const std::string& call) { return call.starts_with("QUILM_UpdateEntry "); });
    }
    // The timer keeps a copy of `function`, but variables that it captures by reference must live
    // until it has run.
    void After(std::int64_t micros, const std::function<void()>& function) {
        Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
            [function](Welmo::System::ScheduledItem*) { function(); }, micros, item);
    }

    Quilm::Directory& directory = Quilm::Directory::Get();
    SimulatedClock clock;
    const Ref<QUILMContext> context{new QUILMContext};
    Ref<Welmo::System::ScheduledItem> item;
};

TEST_F(PendingCallTest, RetriesTenTimesIfTheEntryExists) {
    // Makes the creation of QuilmUtil throw before the context is reserved. If it were reserved
    // first, the next update could be refused with KELM_ALREADY_IN_PROGRESS.
    CallGate::Fail("QUILM_Initialize", "", KELM_FAILURE);
    EXPECT_ANY_THROW(Update());
    EXPECT_EQ(Update(), KELM_OK);
    CallGate::Fail("QUILM_UpdateEntry.completion", "", KELM_EXISTS, 0, 3);
    EXPECT_EQ(Update(), KELM_OK);
    EXPECT_EQ(CountUpdates(), 5) << "one for the first update, and four for the second one with its three retries";
    // 100 failures are more than the 11 attempts can use up, so the last KELM_EXISTS is returned.
    // The completions take no simulated time, which leaves ten pauses of 3 s.
    CallGate::Fail("QUILM_UpdateEntry.completion", "", KELM_EXISTS, 0, 100);
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    EXPECT_EQ(Update(), KELM_EXISTS);
    EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, 30 * kSecond);
}

TEST_F(PendingCallTest, StopsWaitingOnShutdown) {
    directory.Push([] { Welmo::Clock::Sleep(100 * kSecond); });  // delays the completion of the update
    KELM_ReturnStatus second = KELM_OK;
    // Runs after 1 s, while the first update is still waiting, so it is refused at once and sends
    // nothing.
    After(kSecond, [&] { second = Update(); });
    Ref<Welmo::System::ScheduledItem> end;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [&](Welmo::System::ScheduledItem*) { context->Stop(); }, 5 * kSecond, end);
    EXPECT_EQ(Update(), KELM_SHUTTING_DOWN);
    EXPECT_EQ(second, KELM_ALREADY_IN_PROGRESS);
    // Lets the delayed completion arrive after its update has ended. The context stays stopped
    // regardless.
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(Update(), KELM_SHUTTING_DOWN);
}

TEST_F(PendingCallTest, TimesOutAfterAMinuteWithoutCompletion) {
    // The update is accepted but never completed, so only the deadline ends the wait.
    CallGate::Fail("QUILM_UpdateEntry.answer", "", KELM_FAILURE);
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    EXPECT_EQ(Update(), KELM_TIMEOUT);
    EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, 60 * kSecond);
    EXPECT_EQ(Update(), KELM_OK) << "the next update is possible";
}

TEST_F(PendingCallTest, IgnoresALateCompletion) {
    // The first update times out after 60 s and is completed after 61 s, while the second one is already waiting. The
    // second one is completed 10 s later.
    CallGate::Fail("QUILM_UpdateEntry.completion", "", KELM_EXISTS);
    directory.Push([] { Welmo::Clock::Sleep(61 * kSecond); });
    EXPECT_EQ(Update(), KELM_TIMEOUT);
    directory.Push([] { Welmo::Clock::Sleep(10 * kSecond); });
    CallGate::Fail("QUILM_UpdateEntry.completion", "", KELM_FAILURE);
    // The first update has number 1 and its end raises the count to 2, so this one waits for 3.
    // The completion with KELM_EXISTS at 61 s carries number 1 and is dropped. Without the
    // numbers, this call would take it for its own result and send the entry again.
    EXPECT_EQ(Update(), KELM_FAILURE);
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(CountUpdates(), 2) << "the first update isn't retried, which would overwrite the second one";
}

TEST_F(PendingCallTest, ThrowsIfCalledOnTheDirectorysQueue) {
    bool isRefused = false;
    // Waiting here would block the queue that has to deliver the completion. The exception is
    // caught inside the function, because it is thrown on the queue and not in the test's own
    // call.
    directory.Push([&] {
        try {
            Update();
        } catch (const HostCtl::Lib::Pexa::PexaCtlException&) {
            isRefused = true;
        }
    });
    // Lets the queued function run before its result is checked.
    SimulatedClock::Settle();
    EXPECT_TRUE(isRefused);
    EXPECT_EQ(CountUpdates(), 0);
}

}  // namespace
}  // namespace Hostsvc
