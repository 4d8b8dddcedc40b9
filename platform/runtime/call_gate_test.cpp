/*
 * Checks the gate by planning failures, delays and holds, then making calls with invented names
 * and comparing results, times and the recorded list.
 */
#include "platform/runtime/call_gate.h"

#include <gmock/gmock.h>

#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"

namespace Welmo {
namespace {

using Test::SimulatedClock;

constexpr int64_t kSecond = 1'000'000;

TEST(CallGate, FailsOnlyMatchingCalls) {
    // The gate isn't active yet, so this call is missing from the list at the end.
    EXPECT_EQ(CallGate::Enter("unseen"), 0);
    CallGate::Fail("Disk.Add", "naa.1", 0xbad0003, 1, 2);
    // This pattern matches all calls, including those that fail with the status. The first four
    // calls below use up its `skip`, the fifth throws, and the sixth succeeds because `times` is
    // used up.
    CallGate::Fail("", "", [] { throw NotFoundException("gone"); }, 4);
    EXPECT_EQ(CallGate::Enter("Disk.Add", "naa.1"), 0);
    EXPECT_EQ(CallGate::Enter("Disk.Add", "naa.2"), 0);
    EXPECT_EQ(CallGate::Enter("Disk.Add", "naa.1"), 0xbad0003);
    EXPECT_EQ(CallGate::Enter("Disk.Add", "naa.1"), 0xbad0003);
    EXPECT_THROW(CallGate::Enter("Disk.Add", "naa.1"), NotFoundException);
    EXPECT_EQ(CallGate::Enter("Store.Open"), 0);
    EXPECT_THAT(CallGate::Calls(), testing::ElementsAre("Disk.Add naa.1", "Disk.Add naa.2", "Disk.Add naa.1",
                                                        "Disk.Add naa.1", "Disk.Add naa.1", "Store.Open"));
}

TEST(CallGate, DelaysAndHoldsMatchingCalls) {
    const SimulatedClock clock;
    CallGate::Reset();
    CallGate::Delay("Disk.Add", "", 5 * kSecond);
    CallGate::Hold("Disk.Add", "naa.1");
    const int64_t start = Clock::MonotonicMicros();
    int64_t end = 0;
    const System::Thread caller("caller", [&] {
        CallGate::Enter("Disk.Add", "naa.2");
        CallGate::Enter("Disk.Add", "naa.1");
        end = Clock::MonotonicMicros();
    });
    // The delay ends the first call at 5 s and would end the second at 10 s, but the hold keeps it
    // waiting, so `end` is still 0.
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(end, 0);
    CallGate::Release("Disk.Add", "naa.1");
    SimulatedClock::Settle();
    // The second call returns at the time of its release, hence 60 s and not 10 s.
    EXPECT_EQ(end - start, 60 * kSecond);
    EXPECT_EQ(CallGate::Calls().size(), 2U);
}

}  // namespace
}  // namespace Welmo
