#include "platform/interpreter_bridge/interpreter_lock.h"

#include <gtest/gtest.h>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {
namespace {

TEST(InterpreterLock, IsReleasedWhileItsThreadWaitsInTheRuntime) {
    TestInterpreter python;
    bool wasInside = false;
    Welmo::System::Thread("caller", [&] {
        const PyCallScope scope;
        wasInside = scope && PyGILState_Check() == 1;
    }).Join();  // never returns if this thread keeps the interpreter lock
    EXPECT_TRUE(wasInside);
    EXPECT_EQ(PyGILState_Check(), 1);
}

TEST(InterpreterLock, WorksAfterASecondInterpreterWasCreated) {
    TestInterpreter python;
    PyThreadState* const own = PyThreadState_Get();
    Py_EndInterpreter(Py_NewInterpreter());
    PyThreadState_Swap(own);
    const InterpreterUnlock unlock;
    Welmo::System::Thread("bystander", [] { const InterpreterUnlock nothingToRelease; }).Join();
}

TEST(InterpreterLock, IsNotNeededToReleaseAPyCallable) {
    TestInterpreter python;
    python.Run("import weakref\ndef work(): pass\ngone = weakref.ref(work)");
    PyCallable first(python.Eval("work").Get());
    PyCallable second = first;
    python.Run("del work");
    {
        const InterpreterUnlock unlock;
        first = {};
    }
    EXPECT_FALSE(python.IsTrue("gone() is None"));
    {
        const InterpreterUnlock unlock;
        second = {};
    }
    EXPECT_TRUE(python.IsTrue("gone() is None"));
    EXPECT_FALSE(PyCallable(Py_None));
}

TEST(InterpreterLock, ScopedRequestActivatesItsContext) {
    TestInterpreter python;
    const Welmo::Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
    context->Set("operationID", new Ardel::Primitive<std::string>("op-1"));
    EXPECT_EQ(PyCppArdel_GetRequestContext("operationID"), "");
    const InterpreterUnlock unlock;
    {
        const PyCppThread::ScopedRequest request(context.Get());
        EXPECT_EQ(PyGILState_Check(), 1);
        EXPECT_EQ(PyCppArdel_GetRequestContext("operationID"), "op-1");
        EXPECT_EQ(PyCppArdel_GetRequestContext("realUser"), "");
    }
    EXPECT_EQ(PyGILState_Check(), 0);
    EXPECT_EQ(PyCppArdel_GetRequestContext("operationID"), "");
}

TEST(PyErrFormatter, ClearsTheErrorEvenIfItWasNotFormatted) {
    TestInterpreter python;
    const auto fail = [] { PyErr_SetString(PyExc_ValueError, "no such disk"); };
    fail();
    EXPECT_EQ(PyErrFormatter(false, false).ToString(), "ValueError: no such disk");
    EXPECT_NE(PyErr_Occurred(), nullptr);
    {
        const PyErrFormatter unread(false, true);
    }
    EXPECT_EQ(PyErr_Occurred(), nullptr);
}

}  // namespace
}  // namespace PyCppArdel
