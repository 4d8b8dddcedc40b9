// Defines the Python module `PexaPerfQuery`, which the daemon's scripts use to query statistics.
#include <Python.h>

#include <optional>

#include "perfquery/environment.h"
#include "perfquery/interceptor.h"
#include "perfquery/perf_db.h"
#include "perfquery/query_arguments.h"
#include "perfquery/query_specs.h"
#include "perfquery/result_document.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/interpreter_bridge/py_values.h"

namespace PexaPerfQuery {
namespace {

using PyCppArdel::Guarded;
using PyCppArdel::MakeText;
using PyCppArdel::PyRef;

// The values that a script passes as `returnType`. AsObject returns the entities as a Python
// object, and AsDocument returns the path of a file that contains them.
enum ReturnType : int { AsObject = 1, AsDocument = 4 };

struct Arguments {
    std::vector<QuerySpecEntry> entries;
    int returnType = 0;
    // Has no value if the script omits `tmpFilePath`.
    std::optional<std::string> folder;
};

PyObject* SetEnvironmentError() {
    PyErr_SetString(PyExc_RuntimeError, "Failed to init env for pexa perf query.");
    return nullptr;
}

// Raises a query error as a Python RuntimeError, and returns null so that the caller can return
// the result directly. Rejected arguments have the code 0: "Invalid parameters. DB error code: 0,
// please check log file for details".
PyObject* SetQueryError(const QueryError& error) {
    const std::string text = error.GetMessage() + ". DB error code: " + std::to_string(error.GetCode()) +
                             ", please check log file for details";
    PyErr_SetObject(PyExc_RuntimeError, PyRef(MakeText(text)).Get());
    return nullptr;
}

Arguments ReadArguments(PyObject* positional, PyObject* named) {
    static const char* names[] = {"querySpecDict", "returnType", "tmpFilePath", nullptr};
    Arguments arguments;
    PyObject* specifications = nullptr;
    const char* folder = nullptr;
    // The first two arguments are required, and the folder is optional. `specifications` is a
    // borrowed reference, and `folder` points into the Python string, so both depend on the
    // caller's arguments.
    if (PyArg_ParseTupleAndKeywords(positional, named, "Oi|s", const_cast<char**>(names), &specifications,
                                    &arguments.returnType, &folder) == 0) {
        Log().Log(Welmo::LEVEL_WARNING, "No parameters provided: %1", PyCppArdel::PyErrFormatter(false, true));
        throw QueryError("Invalid parameters", 0);
    }
    Log().Log(Welmo::LEVEL_VERBOSE, "Read query parameters correctly, return type: %1", arguments.returnType);
    if (arguments.returnType != AsObject && arguments.returnType != AsDocument) {
        Log().Log(Welmo::LEVEL_WARNING, "Invalid return type %1 received", arguments.returnType);
        throw QueryError("Invalid parameters", 0);
    }
    // Copies the text, because the folder is used later without the interpreter lock.
    if (folder != nullptr) arguments.folder = folder;
    // Reads the Python objects into C++ entries now, while the lock is held. The queries then run
    // on these entries alone.
    arguments.entries = ReadQuerySpecs(specifications);
    return arguments;
}

// Runs the queries of a script and returns their result in the requested form. A QueryError from
// reading the arguments, querying or writing the document becomes a Python exception here. Other
// exceptions leave the lambda and reach Guarded().
PyObject* ExecEntityQuery(PyObject*, PyObject* positional, PyObject* named) {
    return Guarded([&]() -> PyObject* {
        if (!InitPerfQueryEnv()) return SetEnvironmentError();
        const PyCppArdel::OpIdOnStack operation("", PyCppArdel_GetRequestContext("operationID"));
        try {
            const Arguments arguments = ReadArguments(positional, named);
            if (arguments.returnType == AsDocument) {
                std::string path;
                {
                    // Lets other Python threads run during the queries and the writing of the
                    // file. The inner block ends before MakeText(), because creating a Python
                    // object needs the lock again. `path` is declared outside the block to outlive
                    // it.
                    const PyCppArdel::InterpreterUnlock unlock;
                    path = WriteResultDocument(RunQuerySpecs(arguments.entries), arguments.folder);
                }
                return MakeText(path);
            }
            Welmo::Ref<EntityArray> entities;
            {
                const PyCppArdel::InterpreterUnlock unlock;
                entities = RunQuerySpecs(arguments.entries);
            }
            return PyObject_FromArdelAny(entities.Get());
        } catch (const QueryError& error) {
            return SetQueryError(error);
        }
    });
}

PyObject* RegisterInterceptor(PyObject*, PyObject* arguments) {
    return Guarded([&]() -> PyObject* {
        if (!InitPerfQueryEnv()) return SetEnvironmentError();
        PyObject* callable = nullptr;
        if (PyArg_ParseTuple(arguments, "O", &callable) == 0) return nullptr;
        // None is accepted as well as a callable. Anything else raises a TypeError.
        if (callable != Py_None && PyCallable_Check(callable) == 0) {
            PyErr_BadArgument();
            return nullptr;
        }
        InterceptQueryPexaPerf(PyCppArdel::PyCallable(callable));
        Py_RETURN_NONE;
    });
}

}  // namespace
}  // namespace PexaPerfQuery

PyMODINIT_FUNC PyInit_PexaPerfQuery() {
    using namespace PexaPerfQuery;
    // Static, because Python keeps pointers to this table and to the module definition after this
    // function returns. ExecEntityQuery() has a third parameter for named arguments, so it needs a
    // cast to PyCFunction, and METH_KEYWORDS tells Python to pass that parameter.
    static PyMethodDef functions[] = {
        {"ExecEntityQuery", reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(&ExecEntityQuery)),
         METH_VARARGS | METH_KEYWORDS, "Query entities to return soap string or ARDL object"},
        {"RegisterInterceptor", &RegisterInterceptor, METH_VARARGS,
         "Register Interceptor and add callback for QueryPexaPerf()"},
        {nullptr, nullptr, 0, nullptr}};
    static PyModuleDef definition = {
        PyModuleDef_HEAD_INIT, "PexaPerfQuery", nullptr, 0, functions, nullptr, nullptr, nullptr, nullptr};
    return PyModule_Create(&definition);
}
