// On the real clock: what only several cores can break.
#include <gtest/gtest.h>

#include <deque>

#include "platform/runtime/locks.h"
#include "platform/runtime/testing/run_together.h"

namespace Welmo::System {
namespace {

using Test::RunTogether;

TEST(LocksRace, AMutexLetsOneInAndForgetsNobody) {
    MutexValue mutex;
    int64_t count = 0;
    int64_t entered = 0;
    constexpr int kRounds = 20'000;
    RunTogether(6, [&](int thread) {
        for (int i = 0; i < kRounds; ++i) {
            if (thread % 3 == 0) {
                // Some give up early: nobody else may be forgotten for it.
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
    EXPECT_GE(count, 4 * kRounds);
}

TEST(LocksRace, ConditionsLoseNoSignal) {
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
    EXPECT_EQ(sum, int64_t{kItems} * (kItems + 1));
}

TEST(LocksRace, ReadersAndWritersExcludeEachOther) {
    const auto lock = SystemFactory::CreateRWLock(3);
    int64_t one = 0;
    int64_t other = 0;
    RunTogether(6, [&](int thread) {
        for (int i = 0; i < 10'000; ++i) {
            if ((thread + i) % 4 == 0) {
                const ScopedWriteLock held(*lock);
                ++one;
                ++other;
            } else {
                const ScopedReadLock held(*lock);
                if (one != other) ADD_FAILURE() << one << " and " << other;
            }
        }
    });
    EXPECT_EQ(one, 15'000);
}

}  // namespace
}  // namespace Welmo::System
