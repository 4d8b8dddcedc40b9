/*
 * Races two calling threads against a third that keeps trying to refuse, and checks that a refusal
 * never succeeds between a caller's successful EnterCall() and its Leave().
 */
#include <gtest/gtest.h>

#include "platform/runtime/thread.h"
#include "provider/host_system/work_under_way.h"

namespace Hostsvc {
namespace {

TEST(WorkUnderWay, IsNeverRefusedWhileACallIsInside) {
    WorkUnderWay underWay;
    std::atomic<int> inside{0};
    std::atomic<int> calls{0};
    const auto call = [&] {
        while (calls < 100'000) {
            if (!underWay.EnterCall()) continue;
            inside++;
            calls++;
            inside--;
            underWay.Leave();
        }
    };
    Welmo::System::Thread first("first caller", call);
    Welmo::System::Thread second("second caller", call);
    int refusals = 0;
    // Ends even if no refusal wins during the race, because RefuseIfNone() can succeed once both
    // callers have stopped.
    while (calls < 100'000 || refusals == 0) {
        if (!underWay.RefuseIfNone()) continue;
        refusals++;
        ASSERT_EQ(inside, 0);
        underWay.Accept();
    }
    first.Join();
    second.Join();
    EXPECT_EQ(underWay.GetCount(), 0);
}

}  // namespace
}  // namespace Hostsvc
