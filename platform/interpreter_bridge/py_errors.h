// Faults and interpreter errors, each as the other. All of it is called with the interpreter lock held.
#pragma once

#include <Python.h>

#include <exception>
#include <string>

#include "platform/runtime/object.h"

namespace Ardel {
class MethodFault;
}

/// Sets the interpreter's error: the fault as an exception of its own class. There are no backtraces to pass on.
void PyCppArdel_SetFault(Ardel::MethodFault* fault, const void* backtrace = nullptr);
/// The pending interpreter error as a fault, which is then no longer pending; null without an error. A raised fault
/// stays itself, any other error becomes a RuntimeFault "type: text".
Welmo::Ref<Ardel::MethodFault> PyCppArdel_GetFault();

namespace PyCppArdel {

/// Turns the C++ exception that is being handled into the interpreter's error, unless one is pending already: a fault
/// stays itself, any other becomes a RuntimeFault "type: message". Called inside a catch block.
void SetErrorFromException();

/// Runs the body of a function that scripts call: what it throws becomes the interpreter's error.
template <class Function>
PyObject* Guarded(Function function) {
    try {
        return function();
    } catch (const std::exception&) {
        SetErrorFromException();
        return nullptr;
    }
}

/// For calls of the interpreter that return null when they fail: throws the pending error as a fault.
PyObject* CheckPy(PyObject* object);

/// Renders the pending interpreter error as an argument of a log line, "ValueError: no such disk".
class PyErrFormatter {
public:
    /// With clear, the error is no longer pending when the formatter ends.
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
