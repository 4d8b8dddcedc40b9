// Helpers for the module's functions: they release the interpreter lock, count calls, and refresh the provider.
#pragma once

#include <Python.h>

#include <atomic>
#include <string>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_values.h"

namespace PyPexa {

/// Counts a call as in progress while this object exists, so that the idle monitor doesn't stop the daemon. The
/// constructor throws SystemError if the module accepts no more calls.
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

    /// Counts a call. Logs the number of previous calls at every tenth call, starting with the first.
    void Count();
};

/// Releases the interpreter lock while this object exists, and counts the call. Use it for the work of a call, after
/// its arguments were read and before its result is returned. While storage is disabled on the host, counted calls
/// prevent the idle monitor from stopping the daemon.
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

/// Schedules a refresh of the provider, and returns immediately.
void RequestRefresh();

/// Returns the operation id that the storage kernel uses for this call. It is calculated from the caller's operation
/// id, so the same id always gives the same result.
std::string MapCallerOpIdToPexaOpId();

}  // namespace PyPexa
