// Converts the API's faults to Python errors, and Python errors to faults. The caller must hold the interpreter lock.
#pragma once

#include <Python.h>

#include <exception>
#include <string>

#include "platform/runtime/object.h"

namespace Ardel {
class MethodFault;
}

/// Sets the fault as the Python error. Scripts can catch it as an exception of the fault's own class. `backtrace` has
/// no effect.
void PyCppArdel_SetFault(Ardel::MethodFault* fault, const void* backtrace = nullptr);
/// Clears the Python error and returns it as a fault. Returns null if no error is set. If a script has raised a fault,
/// returns this fault. Any other exception becomes a RuntimeFault with the message "type: text".
Welmo::Ref<Ardel::MethodFault> PyCppArdel_GetFault();

namespace PyCppArdel {

/// Sets the Python error from the C++ exception that is being handled. Does nothing if a Python error is already set. A
/// fault keeps its type, and std::bad_alloc becomes a MemoryError. Any other exception becomes a RuntimeFault with the
/// message "type: text". Call this only inside a catch block.
void SetErrorFromException();

/// Runs the body of a C++ function that scripts call. If the body throws an exception, sets it as the Python error and
/// returns null.
template <class Function>
PyObject* Guarded(Function function) {
    try {
        return function();
    } catch (const std::exception&) {
        SetErrorFromException();
        return nullptr;
    }
}

/// Checks the result of a function of Python's C API that returns null if it fails. Returns `object`, or throws the
/// Python error as a fault if `object` is null.
PyObject* CheckPy(PyObject* object);

/// Formats the current Python error for a log message, for example as "ValueError: no such disk".
class PyErrFormatter {
public:
    /// If `clear` is true, the destructor clears the Python error, even if it was never formatted.
    PyErrFormatter(bool withTraceback, bool clear) : _withTraceback(withTraceback), _clear(clear) {}
    ~PyErrFormatter();
    PyErrFormatter(const PyErrFormatter&) = delete;
    PyErrFormatter& operator=(const PyErrFormatter&) = delete;

    std::string ToString() const;
    friend std::string ToLogText(const PyErrFormatter& formatter) { return formatter.ToString(); }

private:
    const bool _withTraceback;
    const bool _clear;
};

}  // namespace PyCppArdel
