// Helpers for the module's functions: they release the interpreter lock, count calls, and refresh the provider.
#pragma once

#include <Python.h>

#include <atomic>
#include <string>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_values.h"

namespace PyPexa {

/// A scope for a call that is in progress. It prevents the idle monitor from stopping the daemon. The constructor
/// throws SystemError if the module accepts no more calls.
class ActiveCall {
public:
    explicit ActiveCall(const char* name);
    ~ActiveCall();
    ActiveCall(const ActiveCall&) = delete;
    ActiveCall& operator=(const ActiveCall&) = delete;
};

/// Counts the calls of one function. `name` is the function's name in the log.
struct CallCounter {
    const char* name;
    std::atomic<int> calls{0};

    /// Adds a call. Logs the number of previous calls at the first call, and then at every tenth one.
    void Count();
};

/// A scope for the work of a call, after its arguments were read and before its result is returned. Releases the
/// interpreter lock and counts the call. While storage is disabled on the host, counted calls keep the daemon from
/// being stopped as idle.
class CountedCall {
public:
    explicit CountedCall(CallCounter& counter);

private:
    const PyCppArdel::InterpreterUnlock _unlock;
};

/// Runs `work` as a CountedCall, for functions of the Python module that have no result. Returns None.
template <class Function>
PyObject* RunCounted(CallCounter& counter, const Function& work) {
    {
        const CountedCall call(counter);
        work();
    }
    Py_RETURN_NONE;
}

/// Makes the provider read the storage kernel's state again. Doesn't wait until this is done.
void RequestRefresh();

/// Returns the operation id that the storage kernel uses for this call. It is calculated from the caller's operation
/// id, so the same id always gives the same result.
std::string MapCallerOpIdToPexaOpId();

}  // namespace PyPexa
