#include "provider/scripting_api/script_callbacks.h"

#include <map>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/runtime/locks.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {

using PyCppArdel::PyCallable;
using PyCppArdel::PyCallScope;
using PyCppArdel::PyRef;
using Welmo::System::ScopedLock;

namespace {

/// The Python functions that scripts have registered as callbacks.
struct Callbacks {
    Welmo::System::MutexValue lock;
    PyCallable objectStatus GUARDED_BY(lock);
    std::map<std::string, PyCallable> phonehome GUARDED_BY(lock);
};

Callbacks& GetCallbacks() {
    static auto* const callbacks = new Callbacks;
    return *callbacks;
}

/// Calls a Python function, and logs the error if it fails. `arguments` is a tuple, or null if there are none. `what`
/// names the callback in the log. The caller must hold the interpreter lock.
void CallScript(const PyCallable& callable, PyObject* arguments, const char* what) {
    if (!callable) return;
    const PyRef result = PyCppArdel::CallFunction(callable.Get(), arguments);
    if (result) return;
    Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Failed to invoke %1 callback: %2", what,
                                                PyCppArdel::PyErrFormatter(false, true));
}

bool IsCallableOrNone(PyObject* object) {
    if (object == Py_None || PyCallable_Check(object) != 0) return true;
    PyErr_SetString(PyExc_RuntimeError, "Callback should be None or a callable object.");
    return false;
}

}  // namespace

void CallPyObjStatusCallback() {
    const PyCallScope scope;
    if (!scope) return;
    PyCallable callable;
    {
        Callbacks& callbacks = GetCallbacks();
        const ScopedLock guard(callbacks.lock);
        callable = callbacks.objectStatus;
    }
    CallScript(callable, nullptr, "object status change");
}

std::function<void(const std::string& text, std::uint64_t number)> FindPhonehomeCallback(const std::string& name) {
    Callbacks& callbacks = GetCallbacks();
    const ScopedLock guard(callbacks.lock);
    const auto found = callbacks.phonehome.find(name);
    if (found == callbacks.phonehome.end()) return {};
    return [callable = found->second](const std::string& text, std::uint64_t number) {
        const PyCallScope scope;
        if (!scope) return;
        const PyRef arguments(Py_BuildValue("(NK)", PyCppArdel::MakeText(text), number));
        CallScript(callable, arguments.Get(), "phonehome");
    };
}

PyObject* PySetObjStatusCallback(PyObject* arguments) {
    PyObject* object = nullptr;
    if (PyArg_ParseTuple(arguments, "O", &object) == 0 || !IsCallableOrNone(object)) return nullptr;
    PyCallable callable(object);
    {
        Callbacks& callbacks = GetCallbacks();
        const ScopedLock guard(callbacks.lock);
        std::swap(callable, callbacks.objectStatus);  // the old callback is destroyed after the lock is released
    }
    Py_RETURN_TRUE;
}

PyObject* PySetPhonehomeCallback(PyObject* arguments) {
    const char* name = nullptr;
    PyObject* object = nullptr;
    if (PyArg_ParseTuple(arguments, "sO", &name, &object) == 0 || !IsCallableOrNone(object)) return nullptr;
    PyCallable callable(object);
    {
        Callbacks& callbacks = GetCallbacks();
        const ScopedLock guard(callbacks.lock);
        std::swap(callable, callbacks.phonehome[name]);
    }
    Py_RETURN_NONE;
}

PyObject* PyQueueThrottledNotify(PyObject* arguments) {
    const char* tag = nullptr;
    PyObject* object = nullptr;
    int interval = 0;
    if (PyArg_ParseTuple(arguments, "sOi", &tag, &object, &interval) == 0) return nullptr;
    if (PyCallable_Check(object) == 0) {
        PyErr_SetString(PyExc_TypeError, "second argument must be callable");
        return nullptr;
    }
    const PyCallable callable(object);
    {
        const PyCppArdel::InterpreterUnlock unlock;
        const auto notify = [callable] {
            const PyCallScope scope;
            if (scope) CallScript(callable, nullptr, "throttled notification");
        };
        GetModule().provider->QueueThrottledNotify(tag, notify, interval);
    }
    Py_RETURN_NONE;
}

}  // namespace PyPexa
