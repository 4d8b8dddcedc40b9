#include "provider/scripting_api/service_control.h"

#include <gtest/gtest.h>

#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log_sinks.h"

namespace Pexa::PyPexaMOProviderUtil {
namespace {

using HostCtl::Pexa::ServiceControlAction;

TEST(ServiceControl, CallsTheScriptAndLogsEveryFailure) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    PyCppArdel::TestInterpreter python;
    Welmo::Test::LogCapture log;
    const auto control = [](int action) {
        const PyCppArdel::InterpreterUnlock unlock;
        ServiceControlCallback(static_cast<ServiceControlAction>(action));
    };
    control(1);
    EXPECT_EQ(log.Count("Failed to find PexaSystemExImpl for service callbacks"), 1);
    python.Run(
        "import sys, types as modules\n"
        "services = modules.ModuleType('PexaSystemExImpl')\n"
        "sys.modules['PexaSystemExImpl'] = services\n"
        "calls = []\n"
        "services.StartPexamgmtdInternalServices = lambda: calls.append('start')\n");
    control(1);
    control(2);
    EXPECT_EQ(log.Count("Failed to get StopPexamgmtdInternalServices function object: AttributeError"), 1);
    python.Run(
        "def stop():\n  calls.append('stop')\n  raise ValueError('busy')\n"
        "services.StopPexamgmtdInternalServices = stop");
    control(2);
    EXPECT_EQ(log.Count("Failed to invoke StopPexamgmtdInternalServices function: ValueError: busy"), 1);
    control(3);
    EXPECT_EQ(log.Count("Unknown service control action"), 1);
    EXPECT_TRUE(python.IsTrue("calls == ['start', 'stop']"));
}

}  // namespace
}  // namespace Pexa::PyPexaMOProviderUtil
