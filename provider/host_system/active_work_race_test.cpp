/*
 * Lets two threads enter and leave calls while the main thread keeps trying to refuse them, and
 * checks that no call is in progress whenever RefuseIfIdle() succeeds.
 */
#include <gtest/gtest.h>

#include "platform/runtime/thread.h"
#include "provider/host_system/active_work.h"

namespace Hostsvc {
namespace {

TEST(ActiveWork, RefusesCallsOnlyWhileNoneIsInProgress) {
    ActiveWork active;
    std::atomic<int> activeCalls{0};
    std::atomic<int> calls{0};
    const auto call = [&] {
        while (calls < 100'000) {
            if (!active.EnterCall()) continue;
            activeCalls++;
            calls++;
            activeCalls--;
            active.Leave();
        }
    };
    Welmo::System::Thread first("first caller", call);
    Welmo::System::Thread second("second caller", call);
    int refusals = 0;
    // The loop also waits for at least one refusal, so the test can't pass without having checked
    // anything.
    while (calls < 100'000 || refusals == 0) {
        if (!active.RefuseIfIdle()) continue;
        refusals++;
        ASSERT_EQ(activeCalls, 0);
        active.Accept();
    }
    first.Join();
    second.Join();
    EXPECT_EQ(active.GetCount(), 0);
}

}  // namespace
}  // namespace Hostsvc
