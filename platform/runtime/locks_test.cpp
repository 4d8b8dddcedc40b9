/*
 * Checks what locks do in situations with a known outcome: misuse ends the process with a message,
 * waiting writers go before later readers, and hooks run around waits that block. The last two
 * tests use a simulated clock, so that their sleeps set the order of events.
 */
#include "platform/runtime/locks.h"

#include <gmock/gmock.h>

#include "platform/runtime/clock.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"
#include "platform/runtime/thread_pool.h"

namespace Welmo::System {
namespace {

using Test::SimulatedClock;

// The compiler would reject these faulty functions if it checked them.
template <class First, class Second>
void AcquireTwice() NO_THREAD_SAFETY_ANALYSIS {
    RWLockableObjectImpl object;
    const First first(object);
    const Second second(object);
}
void LockTwice() NO_THREAD_SAFETY_ANALYSIS {
    const auto object = SystemFactory::CreateLockable();
    const ScopedLock first(*object);
    const ScopedLock second(*object);
}
// The state of a new mutex is 0 and not this thread's id, so Unlock() goes on to
// UnlockContended(), which panics.
void UnlockUnheld() NO_THREAD_SAFETY_ANALYSIS { SystemFactory::CreateMutex()->Unlock(); }

TEST(LocksDeathTest, LockingTwiceReportsBothPlaces) {
    using Read = ScopedReadLock<RWLockableObjectImpl>;
    using Write = ScopedWriteLock<RWLockableObjectImpl>;
    // This style runs the test program anew for each expected death, instead of only forking a
    // process that may have several threads.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const std::string both = "locks_test.cpp:[0-9]+, after .*locks_test.cpp:[0-9]+";
    EXPECT_DEATH(LockTwice(), both);
    // The extra parentheses keep the macro from splitting its argument at the comma between the
    // template arguments.
    EXPECT_DEATH((AcquireTwice<Read, Read>()), both);
    EXPECT_DEATH((AcquireTwice<Read, Write>()), both);
    EXPECT_DEATH((AcquireTwice<Write, Read>()), both);
    EXPECT_DEATH((AcquireTwice<Write, Write>()), both);
    EXPECT_DEATH(UnlockUnheld(), "doesn't hold");
}

TEST(RWLock, ReadersShareTheLockButWaitBehindAWaitingWriter) {
    const SimulatedClock clock;
    const auto lock = SystemFactory::CreateRWLock(3);
    std::string events;
    ThreadPool pool;
    const auto read = [&](char name) {
        pool.Post([&events, &lock, name] {
            const ScopedReadLock held(*lock);
            events += name;
            Clock::Sleep(10);
            events += name;
        });
    };
    read('a');
    read('b');
    SimulatedClock::Advance(5);
    pool.Post([&] {
        const ScopedWriteLock held(*lock);
        EXPECT_TRUE(lock->IsHeld());
        events += 'W';
        Clock::Sleep(10);
        events += 'W';
    });
    // The writer must be in the queue before 'c' and 'd' ask for the lock. Otherwise they could
    // share it with 'a' and 'b'.
    SimulatedClock::Settle();
    read('c');
    read('d');
    SimulatedClock::Advance(100);
    // 'a' and 'b' read together until time 10, the writer follows until 20, and then 'c' and 'd'
    // read together.
    EXPECT_EQ(events, "ababWWcdcd");
}

int gWaits = 0;
int gDepth = 0;

TEST(WaitHooks, AreCalledBeforeAndAfterEachWaitThatBlocks) {
    const SimulatedClock clock;
    SetWaitHooks([] { ++gWaits, ++gDepth; }, [] { --gDepth; });
    MutexValue mutex;
    {
        const ScopedLock free(mutex);
        EXPECT_EQ(gWaits, 0);
    }
    const Thread holder("holder", [&] {
        const ScopedLock lock(mutex);
        Clock::Sleep(10);
    });
    Clock::Sleep(5);
    EXPECT_EQ(gDepth, 1);  // the thread "holder" is waiting
    // The holder sleeps until time 10, so this blocks from 5 to 10. It is the third wait, after
    // the two sleeps.
    const ScopedLock contended(mutex);
    EXPECT_EQ(gWaits, 3);
    EXPECT_EQ(gDepth, 0);
    {
        const ExternalWait outside;
    }
    EXPECT_EQ(gWaits, 4);
    // The hooks apply beyond this test, so remove them before other tests wait.
    SetWaitHooks(nullptr, nullptr);
}

}  // namespace
}  // namespace Welmo::System
