// Lets C++ threads use the Python interpreter: references to Python objects, and scopes that take or release the
// interpreter lock (Python's GIL).
//
// A thread must hold the interpreter lock to run scripts and to use Python objects: to read arguments, build results or
// set errors. It should release the lock for all other work. While a thread waits in a function of `platform/runtime`,
// the lock is released automatically.
#pragma once

#include <Python.h>

#include <optional>
#include <utility>

#include "platform/object_framework/activation.h"
#include "platform/runtime/object.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {

/// A reference to a Python object. The destructor releases it. Hold the interpreter lock while you create, copy or
/// destroy a PyRef.
class PyRef {
public:
    PyRef() = default;
    /// Takes ownership of a new reference, which most functions of Python's C API return.
    explicit PyRef(PyObject* owned) : _object(owned) {}
    /// Adds a reference to an object that the caller doesn't own.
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

/// A scope that releases the interpreter lock, so that other threads can run scripts. Does nothing if this thread
/// doesn't hold the lock.
///
/// The destructor takes the lock back. Hold no other lock at that point: if the interpreter is shutting down, the
/// destructor may block the thread indefinitely.
class InterpreterUnlock {
public:
    InterpreterUnlock();
    ~InterpreterUnlock();
    InterpreterUnlock(const InterpreterUnlock&) = delete;
    InterpreterUnlock& operator=(const InterpreterUnlock&) = delete;

private:
    PyThreadState* const _state;
};

/// A scope in which any thread can run scripts, because it holds the interpreter lock. Always check the scope first:
/// `PyCallScope scope; if (!scope) return;`. The scope is false, and doesn't hold the lock, if there is no interpreter
/// or it is shutting down. During shutdown, only threads that are already inside such a scope or hold the interpreter
/// lock can open another one.
class PyCallScope {
public:
    PyCallScope();
    ~PyCallScope();
    PyCallScope(const PyCallScope&) = delete;
    PyCallScope& operator=(const PyCallScope&) = delete;

    explicit operator bool() const { return _entered; }

private:
    const Welmo::System::ForeignCode _script;  // tells the thread pool that the thread may block
    PyGILState_STATE _state = PyGILState_UNLOCKED;
    const bool _entered;
};

/// Calls a Python function. `arguments` is a tuple, or null if there are none. Returns null, with the Python error set,
/// if the function raises an exception. The caller must hold the interpreter lock. If the interpreter ends during the
/// call, the thread is blocked indefinitely and this function never returns.
PyRef CallFunction(PyObject* function, PyObject* arguments = nullptr);

/// A Python callable, or None, that any thread can store, copy and destroy without the interpreter lock. All copies
/// share one reference to the Python object, which is released together with the last copy.
class PyCallable {
public:
    PyCallable() = default;
    /// The caller must hold the interpreter lock.
    explicit PyCallable(PyObject* callable);

    /// Returns a borrowed reference, or null if this object is empty.
    PyObject* Get() const { return _callable; }
    /// Returns false if this object is empty or contains None.
    explicit operator bool() const { return _callable != nullptr && _callable != Py_None; }

private:
    PyObject* _callable = nullptr;
    Welmo::Ref<Welmo::Object> _holder;
};

namespace PyCppThread {

/// A PyCallScope for handling an API request. During the scope, `context` is the thread's current request context,
/// unless `context` is null. The constructor throws InvalidStateException if there is no interpreter or it is shutting
/// down.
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

/// Initializes the interpreter bridge. Can be called several times. If the interpreter is already running, this
/// function also registers an exit function that lets the interpreter shut down safely. That function must run after
/// all others, so call PyCppArdelLib_Init() before any script registers exit functions. Returns false, and logs the
/// error, if the registration fails.
bool PyCppArdelLib_Init();
