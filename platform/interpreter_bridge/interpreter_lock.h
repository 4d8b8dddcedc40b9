// The interpreter lock as types, and the gate that every call into scripts passes.
//
// Scripts run while the lock is held. It is held to parse arguments, to build results and to set errors; work runs
// without it. A thread that holds it gives it up by itself while it waits in the runtime.
#pragma once

#include <Python.h>

#include <optional>
#include <utility>

#include "platform/object_framework/activation.h"
#include "platform/runtime/object.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {

/// An owned reference to an interpreter object. Made, copied and dropped with the interpreter lock held.
class PyRef {
public:
    PyRef() = default;
    /// Takes over a new reference, as most calls of the interpreter return it.
    explicit PyRef(PyObject* owned) : _object(owned) {}
    static PyRef Borrow(PyObject* object) { return PyRef(Py_XNewRef(object)); }
    PyRef(const PyRef& other) : _object(Py_XNewRef(other._object)) {}
    PyRef(PyRef&& other) noexcept : _object(std::exchange(other._object, nullptr)) {}
    PyRef& operator=(PyRef other) noexcept {
        std::swap(_object, other._object);
        return *this;
    }
    ~PyRef() { Py_XDECREF(_object); }

    PyObject* Get() const { return _object; }
    PyObject* Release() { return std::exchange(_object, nullptr); }
    explicit operator bool() const { return _object != nullptr; }

private:
    PyObject* _object = nullptr;
};

/// Gives the interpreter lock up around work, if this thread holds it, and takes it back at the end. Hold no other lock
/// at the end: once the interpreter is about to end, threads of scripts rest there for ever.
class InterpreterUnlock {
public:
    InterpreterUnlock();
    ~InterpreterUnlock();
    InterpreterUnlock(const InterpreterUnlock&) = delete;
    InterpreterUnlock& operator=(const InterpreterUnlock&) = delete;

private:
    PyThreadState* const _state;
};

/// The way from any thread into scripts: `PyCallScope scope; if (!scope) return;`. Holds the interpreter lock while it
/// lives. Refused, without the lock, when there is no interpreter or it is about to end.
class PyCallScope {
public:
    PyCallScope();
    ~PyCallScope();
    PyCallScope(const PyCallScope&) = delete;
    PyCallScope& operator=(const PyCallScope&) = delete;

    explicit operator bool() const { return _entered; }

private:
    const Welmo::System::ForeignCode _script;  // may hang, and wait for the lock before that
    PyGILState_STATE _state = PyGILState_UNLOCKED;
    const bool _entered;
};

/// Calls a script's function with a tuple of arguments, or with none. Null, with an interpreter error, when it raises.
/// A thread that is still in there when the interpreter has ended never comes back.
PyRef CallFunction(PyObject* function, PyObject* arguments = nullptr);

/// A callable, or None, that any thread may keep. Copies share one reference, which the last one drops; none of that
/// needs the interpreter lock.
class PyCallable {
public:
    PyCallable() = default;
    /// Called with the interpreter lock held.
    explicit PyCallable(PyObject* callable);

    /// Borrowed; null when nothing is held.
    PyObject* Get() const { return _callable; }
    /// False for None and when nothing is held.
    explicit operator bool() const { return _callable != nullptr && _callable != Py_None; }

private:
    PyObject* _callable = nullptr;
    Welmo::Ref<Welmo::Object> _holder;
};

namespace PyCppThread {

/// A call into scripts on behalf of a request: a PyCallScope in which the request's context, if there is one, is
/// current. Throws InvalidStateException when the interpreter takes no calls any more.
class ScopedRequest {
public:
    explicit ScopedRequest(Ardel::RequestContext* context);
    ScopedRequest(const ScopedRequest&) = delete;
    ScopedRequest& operator=(const ScopedRequest&) = delete;

private:
    PyCallScope _scope;
    std::optional<Ardel::Activation> _activation;
};

}  // namespace PyCppThread
}  // namespace PyCppArdel

/// Readies the bridge; may be called again. With an interpreter it also sees to it that the interpreter ends safely:
/// call it before any script registers exit functions. False, with a line in the log, when that failed.
bool PyCppArdelLib_Init();
