/*
 * Checks the order and the simulated time of events when pool work, threads, timers, locks and
 * pipes run on the simulated clock. The tests on the fixture share one list: callbacks and threads
 * add events to it, the test lets them run through Settle(), Advance() or a wait of its own, and
 * then compares the list with the expected order. Server adds real pipes between two threads. The
 * last two tests create their clock inside a death test, and match the report with which the
 * process aborts.
 */
#include "platform/runtime/simulated_clock.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <mutex>

#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/thread.h"
#include "platform/runtime/thread_pool.h"

namespace Welmo {
namespace {

using System::ExternalWait;
using System::MutexValue;
using System::ScheduledItem;
using System::ScopedLock;
using System::Thread;
using System::ThreadPool;
using Test::SimulatedClock;
using testing::ElementsAre;

constexpr int64_t kSecond = 1'000'000;

/// Records events with the simulated second in which they happened. Needs no lock, because only one thread runs at a
/// time.
class Events {
public:
    void Add(const std::string& event) {
        // The division drops fractions, so an event 2.9 s after the start is listed under 2.
        _list.push_back(std::to_string((Clock::MonotonicMicros() - _start) / kSecond) + " " + event);
    }
    // Leaves an empty list behind, so the next comparison sees only later events. The seconds go
    // on counting from the same start.
    std::vector<std::string> Take() { return std::exchange(_list, {}); }

private:
    // Each new object counts from its own creation. Assigning Events() in the middle of a test
    // therefore restarts the seconds at 0.
    int64_t _start = Clock::MonotonicMicros();
    std::vector<std::string> _list;
};

class SimulatedClockTest : public testing::Test {
protected:
    void After(int64_t seconds, const std::string& event) {
        Ref<ScheduledItem> item;
        pool.ScheduleTimer<void>([this, event](ScheduledItem*) { events.Add(event); }, seconds * kSecond, item);
    }

    // The clock must come first. Events reads its start time from it, and members are destroyed in
    // reverse order, so the pool ends while the list and the clock still exist.
    SimulatedClock clock;
    Events events;
    ThreadPool pool;
};

TEST_F(SimulatedClockTest, RunsOtherThreadsOnlyWhileTheTestWaits) {
    EXPECT_EQ(Clock::UtcMicros(), SimulatedClock::kDefaultStart);
    pool.Post([this] {
        events.Add("first begins");
        Clock::Sleep(2 * kSecond);
        events.Add("first ends");
    });
    pool.Post([this] { events.Add("second"); });
    const Thread thread("actor", [this] { events.Add("actor"); });
    events.Add("test");
    // None of the work above has run yet, because the test thread hasn't waited. The sleep in the
    // first work passes the turn on to the second.
    clock.Settle();
    EXPECT_THAT(events.Take(), ElementsAre("0 test", "0 first begins", "0 second", "0 actor"));
    clock.Advance(2 * kSecond);
    EXPECT_THAT(events.Take(), ElementsAre("2 first ends"));
    EXPECT_EQ(Clock::UtcMicros(), SimulatedClock::kDefaultStart + 2 * kSecond);
}

TEST_F(SimulatedClockTest, HandlesOldAndNewDeadlinesInTheirOrder) {
    int beats = 0;
    std::function<void(ScheduledItem*)> beat = [&](ScheduledItem*) {
        ++beats;
        Ref<ScheduledItem> next;
        pool.ScheduleTimer<void>(beat, 10 * kSecond, next);
    };
    Ref<ScheduledItem> first;
    pool.ScheduleTimer<void>(beat, 10 * kSecond, first);
    // Beats are due at 10, 20 and so on up to 300 s. A deadline exactly at the end counts, which
    // makes 300 / 10 = 30. The last beat sets a timer for 310 s, which the 5 s advanced below
    // don't reach.
    clock.Advance(300 * kSecond);
    EXPECT_EQ(beats, 30);

    // Timers and sleeps that end at the same moment end in the order in which they were started.
    events = Events();
    After(5, "timer 1");
    const Thread sleeper("sleeper", [&] {
        Clock::Sleep(5 * kSecond);
        events.Add("sleeper");
        // With a delay of 0 this is due at once, and must run before "timer 2", although that
        // timer was set earlier.
        After(0, "posted at the last moment");
    });
    // Lets the sleeper begin its sleep now, between the starts of the two timers. Without this,
    // "timer 2" would be set before the sleep starts.
    clock.Settle();
    After(5, "timer 2");
    After(3, "earlier");
    clock.Advance(5 * kSecond);
    EXPECT_THAT(events.Take(),
                ElementsAre("3 earlier", "5 timer 1", "5 sleeper", "5 posted at the last moment", "5 timer 2"));
}

TEST_F(SimulatedClockTest, AdvancesByItselfWhileTheTestIsBlocked) {
    MutexValue mutex;
    System::ConditionVariable changed;
    bool isCanceled = false;
    Ref<ScheduledItem> cancel;
    pool.ScheduleTimer<void>(
        [&](ScheduledItem*) {
            const ScopedLock lock(mutex);
            events.Add("cancel");
            isCanceled = true;
            changed.Signal();
        },
        10 * kSecond, cancel);
    {
        const ScopedLock lock(mutex);
        // Nobody calls Advance() here. The wait itself lets the time jump to its own deadline at 4
        // s, which comes before the timer at 10 s.
        EXPECT_FALSE(changed.WaitFor(mutex, 4 * kSecond));
        events.Add("time over");
        while (!isCanceled) EXPECT_TRUE(changed.WaitFor(mutex, 240 * kSecond));
        events.Add("removal ends");
    }
    EXPECT_THAT(events.Take(), ElementsAre("4 time over", "10 cancel", "10 removal ends"));
}

TEST_F(SimulatedClockTest, GivesALockToWaitingThreadsInOrder) {
    const auto mutex = System::SystemFactory::CreateTimedMutex();
    const auto work = [&](const std::string& name, int64_t timeout) {
        if (!mutex->LockFor(timeout * kSecond)) return events.Add(name + " refused");
        events.Add(name + " begins");
        Clock::Sleep(100 * kSecond);  // the lock is held during this sleep
        // At 100 s the second work has waited longest, so it gets the lock, although the first one
        // asks again at once. The third has given up at 90 s.
        mutex->Unlock();
        events.Add(name + " ends");
    };
    pool.Post([&] {
        work("first", 1);
        work("first again", 240);
    });
    pool.Post([&] { work("second", 240); });
    pool.Post([&] { work("third", 90); });
    clock.Advance(300 * kSecond);
    EXPECT_THAT(events.Take(), ElementsAre("0 first begins", "90 third refused", "100 first ends", "100 second begins",
                                           "200 second ends", "200 first again begins", "300 first again ends"));
}

/// A thread that receives requests of one byte through a pipe, and sends responses through another one.
class Server {
public:
    explicit Server(std::function<void(char)> handle) : _handle(std::move(handle)) {
        if (pipe(_request) + pipe(_response) != 0) throw Exception("no pipes");
    }
    // Closing the writing end makes read() in the server thread return 0, which ends its loop.
    // Otherwise the destructor of _thread, which runs next, would wait forever.
    ~Server() { close(_request[1]); }

    void SendRequest(char byte) const {
        EXPECT_EQ(write(_request[1], &byte, 1), 1);
        // Begins after the write, because code inside the scope may do nothing but wait.
        const ExternalWait wait(ExternalWait::OwnResponse);
        EXPECT_EQ(read(_response[0], &byte, 1), 1);
    }

private:
    void HandleRequests() const {
        for (char byte = 0;;) {
            {
                // The scope ends before the handler runs, so that the handler has its turn like
                // any other simulated thread.
                const ExternalWait wait(ExternalWait::ClientRequest);
                if (read(_request[0], &byte, 1) != 1) return;
            }
            _handle(byte);
            if (write(_response[1], &byte, 1) != 1) return;
        }
    }

    const std::function<void(char)> _handle;
    int _request[2] = {};
    int _response[2] = {};
    // Declared last, so that it is joined before the other members are destroyed. It starts before
    // the constructor's body creates the pipes, which works because the creating thread keeps its
    // turn on the simulated clock.
    const Thread _thread{"server", [this] { HandleRequests(); }};
};

TEST_F(SimulatedClockTest, AdvancesWhileAThreadOfThisProcessHandlesARequest) {
    After(2, "timer");
    const Server server([&](char byte) {
        events.Add(std::string("handles ") + byte);
        Clock::Sleep(3 * kSecond);
    });
    server.SendRequest('a');
    events.Add("answered");
    EXPECT_THAT(events.Take(), ElementsAre("0 handles a", "2 timer", "3 answered"));
}

TEST_F(SimulatedClockTest, RequestsBetweenThreadsDontChangeTheOrderOfEvents) {
    const Server server([&](char) {
        pool.Post([&] {
            events.Add("first");
            pool.Post([&] { events.Add("second"); });
            Clock::Sleep(1);
        });
    });
    // Repeats the exchange, because real pipes could deliver at a different moment in each round.
    // Even 100 sleeps of 1 us stay within second 0.
    for (int i = 0; i < 100; ++i) {
        server.SendRequest('a');
        events.Add("answered");
        clock.Settle();
        ASSERT_THAT(events.Take(), ElementsAre("0 first", "0 answered", "0 second"));
    }
}

TEST_F(SimulatedClockTest, DoesNotAdvanceWhileAnotherProcessResponds) {
    int answer[2];
    ASSERT_EQ(pipe(answer), 0);
    After(1, "late");
    pool.Post([&] {
        events.Add("runs meanwhile");
        EXPECT_EQ(write(answer[1], "b", 1), 1);
    });
    {
        // The pool's work plays the other process here. The default kind holds the time at 0, so
        // the timer for 1 s must not appear in the list.
        const ExternalWait wait;
        char byte = 0;
        EXPECT_EQ(read(answer[0], &byte, 1), 1);
    }
    clock.Settle();
    EXPECT_THAT(events.Take(), ElementsAre("0 runs meanwhile"));
}

TEST(SimulatedClockReport, ListsAllThreadsAndWhatTheyWaitFor) {
    // This style starts the test program anew for the death test, instead of continuing in a fork
    // of a process that may have threads.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_DEATH(
        {
            const SimulatedClock clock(0, kSecond);
            ThreadPool pool;
            MutexValue mutex;
            std::mutex foreign;
            pool.GetWorkQueue({"DiskTask"})->Post([&] {
                const ScopedLock lock(mutex);
                const std::lock_guard held(foreign);
                // Keeps both locks while asleep. Settle() doesn't advance the time, so the report
                // still shows the full second as left, and the main thread then blocks on the
                // standard mutex without giving up its turn.
                Clock::Sleep(kSecond);
            });
            pool.Post([&] { const ScopedLock lock(mutex); });
            clock.Settle();
            const std::lock_guard stuck(foreign);
        },
        "No thread has made progress for 1 s(.|\n)*main: running\n"
        "(.|\n)*in DiskTask .*: waits for the end of its sleep, 1 s left\n"
        "(.|\n)*waits for a lock at .*simulated_clock_test.cpp:[0-9]+, which worker 1 locked at "
        ".*simulated_clock_test.cpp");
}

TEST(SimulatedClockReport, AbortsAWaitThatNeverEnds) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_DEATH(
        {
            const SimulatedClock clock;
            const Thread heart("heart", [] {
                // Supplies a deadline every 10 s, so that there is always progress and only the
                // limit of 24 hours can end the wait, after about 8640 sleeps.
                while (Clock::Sleep(10 * kSecond)) {
                }
            });
            System::ConditionVariable never;
            MutexValue mutex;
            const ScopedLock lock(mutex);
            never.Wait(mutex);
        },
        "more than 24 simulated hours(.|\n)*main: waits for a condition variable at");
}

}  // namespace
}  // namespace Welmo
