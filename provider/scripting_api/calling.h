// What the functions of the module do around their work.
#pragma once

#include <Python.h>

#include <atomic>
#include <string>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_values.h"

namespace PyPexa {

/// A call from outside while it runs: the daemon isn't stopped as idle meanwhile. Throws SystemError once calls are
/// refused.
class CallUnderWay {
public:
    explicit CallUnderWay(const char* name);
    ~CallUnderWay();
    CallUnderWay(const CallUnderWay&) = delete;
    CallUnderWay& operator=(const CallUnderWay&) = delete;
};

/// Counts the calls of one function. Its name is the one in the log.
struct CallCounter {
    const char* name;
    std::atomic<int> calls{0};

    void Count();
};

/// The work of one call, between reading the arguments and returning the result: without the interpreter lock. The call
/// is counted, and keeps the daemon alive while the storage product is off.
class CountedCall {
public:
    explicit CountedCall(CallCounter& counter);

private:
    const PyCppArdel::InterpreterUnlock _unlock;
};

/// Does the work of a call that answers nothing.
template <class Function>
PyObject* Work(CallCounter& counter, const Function& work) {
    {
        const CountedCall call(counter);
        work();
    }
    Py_RETURN_NONE;
}

/// Has the provider read the kernel's state anew, soon.
void RequestRefresh();

/// The operation id under which the storage kernel works for the caller's: always the same for the same one.
std::string MapCallerOpIdToPexaOpId();

}  // namespace PyPexa
