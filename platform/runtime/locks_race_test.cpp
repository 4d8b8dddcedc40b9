// Tests of locks on the real clock, with several threads that run at the same time.
#include <gtest/gtest.h>

#include <deque>

#include "platform/runtime/locks.h"
#include "platform/runtime/testing/run_together.h"

namespace Welmo::System {
namespace {

using Test::RunTogether;

// The counters are plain integers, so if two threads were inside the mutex at once, updates could
// get lost and the totals could differ.
TEST(LocksRace, MutexAdmitsOneThreadAndWakesAllWaitingThreads) {
    MutexValue mutex;
    int64_t count = 0;
    int64_t entered = 0;
    constexpr int kRounds = 20'000;
    RunTogether(6, [&](int thread) {
        for (int i = 0; i < kRounds; ++i) {
            if (thread % 3 == 0) {
                // Some threads stop waiting early. The others must still get the mutex.
                if (!mutex.LockFor(i % 5)) continue;
            } else {
                mutex.Lock();
            }
            ++count;
            ++entered;
            mutex.Unlock();
        }
    });
    EXPECT_EQ(count, entered);
    // Threads 1, 2, 4 and 5 enter in every round, which makes at least 80,000. Threads 0 and 3 add
    // only the rounds in which they got the mutex.
    EXPECT_GE(count, 4 * kRounds);
}

TEST(LocksRace, ConditionVariablesLoseNoSignal) {
    MutexValue mutex;
    ConditionVariable filled;
    ConditionVariable emptied;
    std::deque<int> items;
    int64_t sum = 0;
    constexpr int kItems = 20'000;
    RunTogether(4, [&](int thread) {
        for (int i = 1; i <= kItems; ++i) {
            const ScopedLock lock(mutex);
            if (thread % 2 == 0) {
                while (items.size() == 3) emptied.Wait(mutex);
                items.push_back(i);
                filled.Signal();
            } else {
                // Check again after each wait, because the other consumer may have taken the item
                // first, or WaitFor() may have timed out.
                while (items.empty()) {
                    if (thread == 1) {
                        filled.Wait(mutex);
                    } else {
                        filled.WaitFor(mutex, 20);
                    }
                }
                sum += items.front();
                items.pop_front();
                emptied.Signal();
            }
        }
    });
    // Each of the two producers adds 1 to 20,000, which is 20,000 * 20,001 / 2, so both together
    // give 20,000 * 20,001.
    EXPECT_EQ(sum, int64_t{kItems} * (kItems + 1));
}

TEST(LocksRace, ReadersAndWritersExcludeEachOther) {
    const auto lock = SystemFactory::CreateRWLock(3);
    int64_t first = 0;
    int64_t second = 0;
    RunTogether(6, [&](int thread) {
        for (int i = 0; i < 10'000; ++i) {
            if ((thread + i) % 4 == 0) {
                const ScopedWriteLock held(*lock);
                ++first;
                ++second;
            } else {
                const ScopedReadLock held(*lock);
                // A difference means that a writer was between its two increments while this
                // reader held the lock.
                if (first != second) ADD_FAILURE() << first << " and " << second;
            }
        }
    });
    // Each thread writes in every fourth round: 6 * 10,000 / 4 = 15,000.
    EXPECT_EQ(first, 15'000);
}

}  // namespace
}  // namespace Welmo::System
