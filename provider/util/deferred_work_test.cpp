/*
 * Checks on a simulated clock that immediate and delayed work run with the operation id that was
 * current when they were scheduled, even after its scope has ended, and that canceled work doesn't
 * run.
 */
#include "provider/util/deferred_work.h"

#include <gtest/gtest.h>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"

namespace Pexa::PyPexaCommonUtil {
namespace {

using PyCppArdel::OpIdOnStack;
using Welmo::Test::SimulatedClock;

TEST(DeferredWork, RunsWithTheOperationIdOfTheCallerThatScheduledIt) {
    SimulatedClock clock;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    std::vector<std::string> ran;
    const auto note = [&] { ran.push_back(OpIdOnStack::GetOpId()); };
    Welmo::Ref<Welmo::System::ScheduledItem> late;
    Welmo::Ref<Welmo::System::ScheduledItem> canceled;
    {
        const OpIdOnStack scope("req", "1");
        ScheduleWorkItemWrapper([&] {
            // Recorded before the throw, so that the failing work still leaves its id in `ran`.
            note();
            throw Welmo::Exception("the next work item must still start with its own id");
        });
        ScheduleTimerWrapper(note, 60s, late);
        ScheduleTimerWrapper(note, 60s, canceled);
    }
    // Scheduled outside the scope, so it must run with an empty id.
    ScheduleWorkItemWrapper(note);
    SimulatedClock::Settle();
    EXPECT_EQ(ran, (std::vector<std::string>{"req-1", ""}));
    EXPECT_TRUE(canceled->Cancel());
    // After 59 of the 60 seconds, nothing more has run. The next second adds one "req-1", from
    // `late`.
    SimulatedClock::Advance(59'000'000);
    EXPECT_EQ(ran.size(), 2U);
    SimulatedClock::Advance(1'000'000);
    EXPECT_EQ(ran, (std::vector<std::string>{"req-1", "", "req-1"}));
}

}  // namespace
}  // namespace Pexa::PyPexaCommonUtil
