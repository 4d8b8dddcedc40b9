#pragma once

#include <Python.h>

#include <stdexcept>
#include <string>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/python_classes.h"
#include "platform/object_framework/type.h"

namespace PyCppArdel {

/// A Python interpreter for tests. The thread that creates it holds the interpreter lock. Scripts can use the API's
/// types as `types`, and the class of references to managed objects as `MoRef`.
class TestInterpreter {
public:
    TestInterpreter() {
        Ardel::InitializeStaticTypes();
        Py_InitializeEx(0);
        PyCppArdelLib_Init();
        _globals = PyRef(CheckPy(PyDict_New()));
        PyDict_SetItemString(_globals.Get(), "__builtins__", PyEval_GetBuiltins());
        PyDict_SetItemString(_globals.Get(), "types", GetTypes());
        PyDict_SetItemString(_globals.Get(), "MoRef", GetMoRefClass());
        Run("import datetime\nfrom datetime import timezone, timedelta");
    }
    ~TestInterpreter() {
        _globals = {};
        Py_FinalizeEx();
    }
    TestInterpreter(const TestInterpreter&) = delete;
    TestInterpreter& operator=(const TestInterpreter&) = delete;

    /// Runs a script. Throws std::runtime_error, which fails the test, if the script raises an exception.
    void Run(const std::string& script) {
        if (Execute(script, Py_file_input)) return;
        throw std::runtime_error(PyErrFormatter(true, true).ToString());
    }
    /// Returns the value of a Python expression. If the expression raises an exception, throws it as a fault.
    PyRef Eval(const std::string& expression) {
        PyRef result = Execute(expression, Py_eval_input);
        CheckPy(result.Get());
        return result;
    }
    bool IsTrue(const std::string& expression) { return PyObject_IsTrue(Eval(expression).Get()) == 1; }
    void Set(const char* name, const PyRef& value) { PyDict_SetItemString(_globals.Get(), name, value.Get()); }

private:
    PyRef Execute(const std::string& text, int kind) {
        return PyRef(PyRun_String(text.c_str(), kind, _globals.Get(), _globals.Get()));
    }

    PyRef _globals;
};

}  // namespace PyCppArdel
