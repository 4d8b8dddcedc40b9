/*
 * Checks the operation id calculated from a caller's id, and which calls of a counter reach the
 * log. The fixture puts a logger into the shared module state, because the tested functions log
 * through it.
 */
#include "provider/scripting_api/calling.h"

#include <gtest/gtest.h>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/runtime/log_sinks.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {
namespace {

class Calling : public testing::Test {
protected:
    Calling() {
        GetModule().logger = Welmo::Service::Logger::CreateLogger(nullptr, "PexaSystem");
        // Count() logs at this level, so a stricter one would hide its lines.
        GetModule().logger->SetLevel(Welmo::LEVEL_VERBOSE);
    }
    Welmo::Test::LogCapture log;
};

TEST_F(Calling, CalculatesAndLogsTheKernelsOperationId) {
    const PyCppArdel::OpIdOnStack opId("", "req-1");
    EXPECT_EQ(MapCallerOpIdToPexaOpId(), "4ae16e2a");
    EXPECT_EQ(log.Find("maps to").text, "Tarro opID req-1 maps to Pexa opID 4ae16e2a");
    EXPECT_EQ(log.Find("maps to").opId, "req-1");
}

TEST_F(Calling, LogsTheFirstCallAndEveryTenthAfterIt) {
    CallCounter counter{"PyAddDisks"};
    CallCounter other{"PyRemoveDisk"};
    // The counter logs the value before the increment: call 1 logs 0, calls 2 to 10 log nothing,
    // and call 11 logs 10.
    for (int i = 0; i < 11; i++) counter.Count();
    other.Count();
    std::vector<std::string> lines;
    for (const Welmo::LogLine& line : log.Lines()) lines.push_back(line.text);
    EXPECT_EQ(lines, (std::vector<std::string>{"PyAddDisks is called 0 times", "PyAddDisks is called 10 times",
                                               "PyRemoveDisk is called 0 times"}));
}

}  // namespace
}  // namespace PyPexa
