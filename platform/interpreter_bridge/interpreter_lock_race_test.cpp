// Tests that the interpreter shuts down safely while other threads use it.
#include <gtest/gtest.h>

#include <unistd.h>

#include <atomic>
#include <latch>
#include <memory>
#include <vector>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"
#include "platform/runtime/thread_pool.h"

namespace PyCppArdel {
namespace {

/// Ends the interpreter while six threads call a script again and again, and checks that all later calls are refused.
/// The script waits in the runtime, which releases the interpreter lock for the other threads. The process exits with 0
/// on success.
void EndInterpreterDuringCalls() {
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
        const PyCppThread::ScopedRequest request(nullptr);
    } catch (const Welmo::InvalidStateException&) {
        std::_Exit(0);
    }
}

TEST(InterpreterLock, EndsSafelyWhileThreadsCallScripts) {
    for (int i = 0; i < 20; i++) EXPECT_EXIT(EndInterpreterDuringCalls(), testing::ExitedWithCode(0), "^$");
}

/// Ends the interpreter during a call that takes longer than the shutdown waits for it. The script has released the
/// interpreter lock with Python's own functions, not through the bridge.
void EndInterpreterDuringALongCall() {
    const Welmo::Test::SimulatedClock clock;
    auto python = std::make_unique<TestInterpreter>();
    static std::latch isWaiting(1);
    static std::latch hasEnded(1);
    static PyMethodDef method = {
        "wait",
        [](PyObject*, PyObject*) {
            PyThreadState* const state = PyEval_SaveThread();
            {
                const Welmo::System::ExternalWait outside(Welmo::System::ExternalWait::ClientRequest);
                isWaiting.count_down();
                hasEnded.wait();
            }
            PyEval_RestoreThread(state);
            return Py_NewRef(Py_None);
        },
        METH_NOARGS, nullptr};
    const PyCallable wait(PyRef(PyCFunction_New(&method, nullptr)).Get());
    Welmo::System::Thread caller("caller", [&wait] {
        const PyCallScope scope;
        const PyRef arguments(PyTuple_New(0));
        CallFunction(wait.Get(), arguments.Get());
        std::abort();
    });
    {
        const InterpreterUnlock unlock;
        Welmo::Test::SimulatedClock::Settle();
        isWaiting.wait();
    }
    python.reset();
    // The call that the script made must never return to it, because the interpreter has ended. Instead, the thread
    // blocks in the runtime, which calls this hook.
    Welmo::System::SetWaitHooks(
        [] {
            if (gettid() != getpid()) std::_Exit(0);
        },
        nullptr);
    hasEnded.count_down();
    caller.Join();
}

TEST(InterpreterLock, BlocksCallsThatReturnAfterShutdown) {
    EXPECT_EXIT(EndInterpreterDuringALongCall(), testing::ExitedWithCode(0), "1 calls into scripts are still");
}

/// Ends the interpreter while a script waits in the runtime, for longer than the shutdown waits for the script.
void EndInterpreterDuringAWait() {
    const Welmo::Test::SimulatedClock clock;
    auto python = std::make_unique<TestInterpreter>();
    static PyMethodDef method = {"wait",
                                 [](PyObject*, PyObject*) -> PyObject* {
                                     const Welmo::OnExit onReturn([] { std::_Exit(1); });
                                     Welmo::Clock::Sleep(60'000'000);
                                     return nullptr;
                                 },
                                 METH_NOARGS, nullptr};
    const PyCallable wait(PyRef(PyCFunction_New(&method, nullptr)).Get());
    const Welmo::System::Thread caller("caller", [&wait] {
        const PyCallScope scope;
        CallFunction(wait.Get());
    });
    {
        const InterpreterUnlock unlock;
        Welmo::Test::SimulatedClock::Settle();
    }
    python.reset();
    Welmo::Test::SimulatedClock::Advance(60'000'000);
    std::_Exit(0);
}

TEST(InterpreterLock, BlocksWaitingThreadsThatReturnAfterShutdown) {
    EXPECT_EXIT(EndInterpreterDuringAWait(), testing::ExitedWithCode(0), "calls into scripts are still");
}

/// Ends the interpreter while threads that a script has created release the interpreter lock and take it back, again
/// and again.
void EndInterpreterWithRunningThreads() {
    constexpr int64_t kMaxDuration = 5'000'000;
    auto python = std::make_unique<TestInterpreter>();
    static std::atomic<int> calls = 0;
    static PyMethodDef work = {"work",
                               [](PyObject*, PyObject*) {
                                   {
                                       const InterpreterUnlock unlock;
                                       calls++;
                                   }
                                   return Py_NewRef(Py_None);
                               },
                               METH_NOARGS, nullptr};
    python->Set("work", PyRef(PyCFunction_New(&work, nullptr)));
    python->Run(R"(
import threading
def repeat():
    while True:
        work()
for _ in range(8):
    threading.Thread(target=repeat, daemon=True).start()
)");
    {
        const InterpreterUnlock unlock;
        while (calls < 1000) Welmo::Clock::Sleep(100);
    }
    const int64_t start = Welmo::Clock::MonotonicMicros();
    python.reset();
    std::_Exit(Welmo::Clock::MonotonicMicros() - start < kMaxDuration ? 0 : 1);
}

TEST(InterpreterLock, ShutdownDoesNotWaitForScriptThreads) {
    for (int i = 0; i < 20; i++) EXPECT_EXIT(EndInterpreterWithRunningThreads(), testing::ExitedWithCode(0), "^$");
}

TEST(InterpreterLock, HangingScriptsDoNotBlockTheThreadPool) {
    TestInterpreter python;
    python.Run("import threading\nevent = threading.Event()");
    const PyCallable hang(python.Eval("event.wait").Get());
    const PyCallable release(python.Eval("event.set").Get());
    Welmo::System::ThreadPool pool;
    const long count = ::sysconf(_SC_NPROCESSORS_ONLN) + 4;
    std::latch ended(count + 1);
    const auto post = [&](const PyCallable& function) {
        pool.Post([&function, &ended] {
            {
                const PyCallScope scope;
                CallFunction(function.Get());
            }
            ended.count_down();
        });
    };
    for (long i = 0; i < count; i++) post(hang);
    post(release);
    const InterpreterUnlock unlock;
    ended.wait();  // never returns if the hanging scripts occupy all threads
}

}  // namespace
}  // namespace PyCppArdel
