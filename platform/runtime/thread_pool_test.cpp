/*
 * Checks the order, cancellation, error logging and shutdown of pool work on a simulated clock, so
 * that event orders and durations can be compared exactly. A test posts work, lets it run with
 * Settle() or Advance(), and then compares what the items recorded. The clock, and the log capture
 * where there is one, are declared before the pool, so they still exist while the pool's
 * destructor shuts it down.
 */
#include "platform/runtime/thread_pool.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"

namespace Welmo::System {
namespace {

using Test::LogCapture;
using Test::SimulatedClock;
using testing::ElementsAre;

constexpr int64_t kSecond = 1'000'000;

/// Matches a log message with this level and text.
template <class Text>
auto Line(int level, const Text& text) {
    return testing::AllOf(testing::Field(&LogLine::level, level), testing::Field(&LogLine::text, text));
}

TEST(ThreadPool, QueuesStartItemsInOrderAndLimitHowManyRun) {
    const SimulatedClock clock;
    ThreadPool pool;
    std::string events;
    const auto post = [&](const WorkQueueSpec& spec, char name) {
        // The item keeps a reference to the caller's `spec`, which must therefore live until the
        // item has run.
        pool.GetWorkQueue(spec)->Post([&events, &spec, name] {
            EXPECT_EQ(WorkQueue::Current(), spec.name);
            events += name;
            Clock::Sleep(10);
            events += name;
        });
    };
    const WorkQueueSpec one{"DiskTask", 16, 1};
    const WorkQueueSpec two{"DiskOpJobQueue", 16, 2};
    for (const char name : {'a', 'b', 'c'}) post(one, name);
    SimulatedClock::Advance(100);
    EXPECT_EQ(events, "aabbcc");
    events.clear();
    for (const char name : {'1', '2', '3'}) post(two, name);
    SimulatedClock::Advance(100);
    // Items 1 and 2 start together. After 10 microseconds 1 ends and frees its place for 3, then 2
    // ends, and 3 ends last.
    EXPECT_EQ(events, "121323");
    EXPECT_EQ(WorkQueue::Current(), "");
}

TEST(ThreadPool, CancelReturnsWhetherTheWorkWasPrevented) {
    const SimulatedClock clock;
    ThreadPool pool;
    const auto queue = pool.GetWorkQueue({"queue"});
    int runs = 0;
    const auto work = [&runs, held = SystemFactory::CreateMutex()] {
        ++runs;
        Clock::Sleep(kSecond);
    };
    const auto waiting = queue->PostAfter(work, 5 * kSecond);
    const auto first = queue->PostAfter(work, 0);
    const auto second = queue->PostAfter(work, 0);
    // Now `first` is running, `second` waits for the queue's only place, and `waiting` is still a
    // timer, so the calls below meet three different states.
    SimulatedClock::Settle();
    EXPECT_TRUE(waiting->Cancel());
    EXPECT_FALSE(first->Cancel());
    EXPECT_TRUE(second->Cancel());
    // Canceling twice still returns true, because only a started item makes Cancel() return false.
    EXPECT_TRUE(second->Cancel());
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(runs, 1);
    EXPECT_FALSE(first->Cancel());
    // A canceled item still passes through the queue. A worker skips its function but hands on its
    // place.
    queue->Post(work);  // the canceled item no longer blocks the queue
    SimulatedClock::Settle();
    EXPECT_EQ(runs, 2);
}

TEST(ThreadPool, QueuesLogExceptionsAndContinue) {
    const SimulatedClock clock;
    const LogCapture log;
    ThreadPool pool;
    const auto queue = pool.GetWorkQueue({"DiskTask"});
    bool ran = false;
    queue->Post([] { throw NotFoundException("no such disk"); });
    // An int carries no message text, so only the start of its log line is compared.
    queue->Post([] { throw 1; });
    queue->Post([&] { ran = true; });
    SimulatedClock::Settle();
    EXPECT_TRUE(ran);
    EXPECT_THAT(
        log.Lines(),
        ElementsAre(Line(LEVEL_ERROR, testing::MatchesRegex("Unhandled exception in DiskTask .*: no such disk")),
                    Line(LEVEL_ERROR, testing::StartsWith("Unhandled exception in DiskTask"))));
}

TEST(ThreadPool, ShutdownLogsItemsThatAreStillRunning) {
    const SimulatedClock clock;
    const LogCapture log;
    ThreadPool pool;
    const auto queue = pool.GetWorkQueue({"DiskTask"});
    std::vector<std::string> events;
    pool.Post([&] {
        while (Clock::Sleep(kSecond)) {
        }
        events.emplace_back("the loop has ended");
        // The pool is marked as stopping before it ends the sleeps, so this call is sure to throw.
        EXPECT_THROW(pool.Post([] {}), InvalidStateException);
    });
    const auto stuck = SystemFactory::CreateMutex();
    stuck->Lock();
    // This item blocks on the mutex that the test holds, and keeps the queue's only place, so the
    // next item can't start.
    queue->Post([&] { const ScopedLock lock(stuck); });
    // The pool must destroy the functions of dropped items, and release the objects that they hold.
    const auto dropped = SystemFactory::CreateMutex();
    queue->Post([dropped, &events] { events.emplace_back("never"); });
    const auto timer = queue->PostAfter([dropped] {}, kSecond * 60);
    SimulatedClock::Advance(3 * kSecond);

    const int64_t start = Clock::MonotonicMicros();
    EXPECT_FALSE(pool.Shutdown());
    // The stuck item uses up the whole waiting time, which passes on the simulated clock.
    EXPECT_EQ(Clock::MonotonicMicros() - start, 10 * kSecond);
    EXPECT_THAT(log.Lines(),
                ElementsAre(Line(LEVEL_WARNING,
                                 testing::StartsWith("Still running after the thread pool was shut down: DiskTask"))));
    EXPECT_THAT(events, ElementsAre("the loop has ended"));
    // Only the local variable still holds the mutex, although `timer` keeps its item alive:
    // dropping an item destroys its function.
    EXPECT_EQ(dropped->GetRefCount(), 1);
    EXPECT_TRUE(timer->Cancel());
    EXPECT_THROW(queue->Post([] {}), InvalidStateException);
    stuck->Unlock();
    // A second call waits again for the remaining threads, and succeeds now that the mutex is
    // free.
    EXPECT_TRUE(pool.Shutdown());
}

}  // namespace
}  // namespace Welmo::System
