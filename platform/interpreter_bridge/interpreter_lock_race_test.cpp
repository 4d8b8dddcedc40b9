// Ends an interpreter while other threads call into it.
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <vector>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {
namespace {

/// Threads that call a script over and over until they are refused. The script waits in the runtime now and then, which
/// lets the others in.
void EndInterpreterUnderFire() {
    std::vector<std::unique_ptr<Welmo::System::Thread>> threads;
    std::atomic<int> calls = 0;
    {
        TestInterpreter python;
        static PyMethodDef rest = {"rest",
                                   [](PyObject*, PyObject*) {
                                       Welmo::Clock::Sleep(50);
                                       return Py_NewRef(Py_None);
                                   },
                                   METH_NOARGS, nullptr};
        python.Set("rest", PyRef(PyCFunction_New(&rest, nullptr)));
        python.Run("def work():\n  rest()\n  return sum(range(200))");
        const PyCallable work(python.Eval("work").Get());
        for (int i = 0; i < 6; i++) {
            threads.push_back(std::make_unique<Welmo::System::Thread>("caller", [work, &calls] {
                while (true) {
                    PyCallable copy;
                    copy = work;
                    const PyCallScope scope;
                    if (!scope) return;
                    const PyRef result(PyObject_CallNoArgs(copy.Get()));
                    if (!result) std::abort();
                    calls++;
                }
            }));
        }
        const InterpreterUnlock unlock;
        while (calls < 100) Welmo::Clock::Sleep(100);
    }
    threads.clear();
    if (PyCallScope()) std::abort();
    try {
        const PyCppThread::ScopedRequest request(nullptr, true);
    } catch (const Welmo::InvalidStateException&) {
        std::_Exit(0);
    }
}

TEST(InterpreterLock, TheInterpreterEndsSafelyWhileOthersCallIt) {
    for (int i = 0; i < 20; i++) EXPECT_EXIT(EndInterpreterUnderFire(), testing::ExitedWithCode(0), "^$");
}

}  // namespace
}  // namespace PyCppArdel
