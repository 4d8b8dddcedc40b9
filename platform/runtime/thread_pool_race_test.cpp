// Tests of the thread pool on the real clock, with several threads that run at the same time.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <latch>
#include <thread>

#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/testing/run_together.h"
#include "platform/runtime/thread.h"
#include "platform/runtime/thread_pool.h"

namespace Welmo::System {
namespace {

using Test::RunTogether;

constexpr int64_t kSecond = 1'000'000;

/// Waits until End() has been called a given number of times.
class Countdown {
public:
    // The count must be the number of End() calls to wait for. A Wait() that starts after the last
    // of them returns at once, because it tests the count before it waits.
    explicit Countdown(int count) : _left(count) {}
    void End() {
        const ScopedLock lock(_mutex);
        if (--_left == 0) _done.Broadcast();
    }
    void Wait() {
        const ScopedLock lock(_mutex);
        while (_left > 0) _done.Wait(_mutex);
    }

private:
    MutexValue _mutex;
    ConditionVariable _done;
    int _left GUARDED_BY(_mutex);
};

TEST(ThreadPoolRace, AddsThreadsOnlyWhileItemsWait) {
    ThreadPool pool;
    constexpr int kItems = 100;
    Countdown arrived(kItems);
    Countdown ended(kItems);
    // No item can end before all have started, so the pool needs a thread for each.
    for (int i = 0; i < kItems; ++i) {
        // The lambda refers to the test's local counters, so the test may not leave this scope
        // before the items have used them.
        pool.Post([&] {
            arrived.End();
            // The pool is told about this wait and no longer counts the thread as unblocked, which
            // lets it create the next one.
            arrived.Wait();
            ended.End();
        });
    }
    ended.Wait();

    std::atomic<int> running = 0;
    std::atomic<int> maxRunning = 0;
    std::latch busy(kItems);  // without a lock, because the pool adds a thread for each item that waits for one
    ThreadPool other;
    for (int i = 0; i < kItems; ++i) {
        other.Post([&] {
            const int now = ++running;
            // A failed exchange reloads `seen`. If `now` is 3 and another thread has just stored
            // 4, the loop ends and the 4 stays.
            for (int seen = maxRunning; seen < now && !maxRunning.compare_exchange_weak(seen, now);) {
            }
            // The item counts itself in `running`, so the condition holds for all 20,000 rounds.
            // The thread stays busy without a wait that would let the pool add another.
            for (int work = 0; work < 20'000 && running > 0; ++work) {
            }
            --running;
            busy.count_down();
        });
    }
    busy.wait();
    // This is the pool's own limit: 4 threads on 2 cores, 16 on 16. The pool would exceed it only
    // if no item started for a whole second.
    EXPECT_LE(maxRunning, std::max(4U, std::thread::hardware_concurrency()));
}

TEST(ThreadPoolRace, AddsAThreadIfAllHangWhereTheRuntimeCantSeeIt) {
    std::promise<void> end;
    const std::shared_future<void> ended(end.get_future());
    std::promise<void> ran;
    ThreadPool pool;
    const unsigned threads = std::max(4U, std::thread::hardware_concurrency());
    // The pool isn't told about a wait on a standard future, so these items use up all the threads
    // that it creates without a stall.
    for (unsigned i = 0; i < threads; ++i) pool.Post([ended] { ended.wait(); });
    pool.Post([&] { ran.set_value(); });
    // The extra thread is due after about one second, so a minute leaves ample room for a slow
    // machine.
    EXPECT_EQ(ran.get_future().wait_for(std::chrono::minutes(1)), std::future_status::ready);
    // Without this, the hanging items would outlast the 10 s that the pool's destructor waits.
    end.set_value();
}

TEST(ThreadPoolRace, RunsOrCancelsEachItemOnce) {
    for (int round = 0; round < 20; ++round) {
        auto pool = std::make_unique<ThreadPool>();
        std::atomic<int> ran = 0;
        std::atomic<int> prevented = 0;
        std::atomic<int> posted = 0;
        RunTogether(4, [&](int thread) {
            // The remainder gives only two names, so several threads post to the same queue.
            const auto queue = pool->GetWorkQueue({"queue " + std::to_string(thread % 2), 16, 2});
            for (int i = 0; i < 200; ++i) {
                // The delays are 0, 50 and 100 microseconds in turn, which mixes immediate items
                // with timers.
                const auto item = queue->PostAfter([&] { ++ran; }, i % 3 * 50);
                ++posted;
                // Cancel() returns true only if the function will never run, so an item adds to
                // either `ran` or `prevented`, not to both.
                if (i % 2 == 0 && item->Cancel()) ++prevented;
            }
        });
        Countdown last(2);
        for (const char* name : {"queue 0", "queue 1"}) {
            // This item is due after all others in its queue.
            pool->GetWorkQueue({name})->PostAfter([&] { last.End(); }, 1000);
        }
        last.Wait();
        // Two items of a queue can run at once, so another may still be running when the last one
        // ends. Shutdown() waits for it before the counts are compared.
        EXPECT_TRUE(pool->Shutdown());
        EXPECT_EQ(ran + prevented, posted);
    }
}

TEST(ThreadPoolRace, ShutsDownWhileThreadsPostAndSleep) {
    for (int round = 0; round < 50; ++round) {
        ThreadPool pool;
        Countdown asleep(3);
        std::atomic<int> left = 0;
        for (int i = 0; i < 3; ++i) {
            pool.Post([&] {
                asleep.End();
                // Sleep() returns false once the shutdown ends all sleeps. An item that only
                // begins to sleep after that gets false at once, so the loop can't miss the
                // shutdown.
                while (Clock::Sleep(3600 * kSecond)) {
                }
                ++left;
            });
        }
        const Thread poster("poster", [&] {
            try {
                // Only the exception that Post() throws after the shutdown has begun ends this
                // loop.
                for (;;) pool.Post([] { Clock::Sleep(10); });
            } catch (const InvalidStateException&) {
            }
        });
        asleep.Wait();
        EXPECT_TRUE(pool.Shutdown());
        EXPECT_EQ(left, 3);
    }
}

}  // namespace
}  // namespace Welmo::System
