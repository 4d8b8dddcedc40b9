#include "provider/scripting_api/script_callbacks.h"

#include <gmock/gmock.h>

#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/thread.h"
#include "provider/scripting_api/functions.h"

namespace PyPexa {
namespace {

using PyCppArdel::CheckPy;
using PyCppArdel::PyRef;

class ScriptCallbacks : public testing::Test {
protected:
    /// Calls a function of the module. `arguments` is a Python expression for the tuple of its arguments.
    void Set(PyObject* (*function)(PyObject* arguments), const std::string& arguments) {
        const PyRef result(CheckPy(function(interpreter->Eval(arguments).Get())));
    }
    /// Runs `callback` on a thread that Python doesn't know. The provider calls the callbacks in the same way.
    static void CallFromOutside(const std::function<void()>& callback) {
        const PyCppArdel::InterpreterUnlock unlock;
        Welmo::System::Thread("monitor", callback).Join();
    }

    std::unique_ptr<PyCppArdel::TestInterpreter> interpreter = std::make_unique<PyCppArdel::TestInterpreter>();
};

TEST_F(ScriptCallbacks, AreCalledFromOtherThreads) {
    interpreter->Run("calls = []");
    CallFromOutside(&CallPyObjStatusCallback);
    Set(&PySetObjStatusCallback, "(lambda: calls.append('status'),)");
    CallFromOutside(&CallPyObjStatusCallback);
    Set(&PySetObjStatusCallback, "(None,)");
    CallFromOutside(&CallPyObjStatusCallback);
    EXPECT_TRUE(interpreter->IsTrue("calls == ['status']"));

    EXPECT_FALSE(FindPhonehomeCallback("unknown"));
    Set(&PySetPhonehomeCallback, "('name', lambda text, number: calls.append((text, number)))");
    const auto first = FindPhonehomeCallback("name");
    Set(&PySetPhonehomeCallback, "('name', None)");
    CallFromOutside([&] { first("pexa\xff", 18'000'000'000'000'000'000U); });
    CallFromOutside([] { FindPhonehomeCallback("name")("", 0); });
    EXPECT_TRUE(interpreter->IsTrue("calls[1:] == [('pexa\\udcff', 18000000000000000000)]"));
}

TEST_F(ScriptCallbacks, LogErrorsOfScripts) {
    Welmo::Test::LogCapture log;
    Set(&PySetObjStatusCallback, "(lambda: 1 / 0,)");
    CallFromOutside(&CallPyObjStatusCallback);
    ASSERT_EQ(log.Lines().size(), 1U);
    EXPECT_EQ(log.Lines().front().level, Welmo::LEVEL_WARNING);
    EXPECT_EQ(log.Lines().front().text,
              "Failed to invoke object status change callback: ZeroDivisionError: division by zero");
}

TEST_F(ScriptCallbacks, AreIgnoredAfterTheInterpreterHasEnded) {
    Set(&PySetObjStatusCallback, "(print,)");
    Set(&PySetPhonehomeCallback, "('name', print)");
    interpreter.reset();
    CallPyObjStatusCallback();
    FindPhonehomeCallback("name")("text", 1);
}

}  // namespace
}  // namespace PyPexa
