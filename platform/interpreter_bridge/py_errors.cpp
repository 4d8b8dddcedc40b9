/*
 * Carries errors across the border between C++ and Python in both directions. A fault becomes a
 * Python exception of its own class and turns back into the same kind of fault, while other errors
 * are reduced to a RuntimeFault with a text. To inspect a Python error, the code first takes it
 * out of the interpreter, because describing it runs Python code, which must not start with an
 * error set.
 */
#include "platform/interpreter_bridge/py_errors.h"

#include <new>
#include <typeinfo>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/interpreter_bridge/py_values.h"
#include "platform/interpreter_bridge/python_classes.h"
#include "platform/object_framework/base_faults.h"

namespace PyCppArdel {

namespace {

/// A Python error that was taken from the interpreter. PutBack() sets it again.
struct PendingError {
    PyRef type;
    PyRef value;
    PyRef traceback;

    static PendingError Take() {
        PyObject* type = nullptr;
        PyObject* value = nullptr;
        PyObject* traceback = nullptr;
        PyErr_Fetch(&type, &value, &traceback);
        // The interpreter may hold the value as a bare text or as null until it is normalized. The
        // code below needs a real exception object.
        if (type != nullptr) PyErr_NormalizeException(&type, &value, &traceback);
        // PyErr_Fetch() returns the traceback separately. It must be attached to the exception,
        // because DescribeWithTraceback() passes on only the value.
        if (value != nullptr && traceback != nullptr) PyException_SetTraceback(value, traceback);
        return {PyRef(type), PyRef(value), PyRef(traceback)};
    }

    // PyErr_Restore() takes over the three references, so they are released here and the struct is
    // empty afterwards.
    void PutBack() { PyErr_Restore(type.Release(), value.Release(), traceback.Release()); }

    /// Returns the error as Python would print it, for example "ValueError: no such disk".
    std::string Describe() const {
        std::string name = reinterpret_cast<PyTypeObject*>(type.Get())->tp_name;
        const PyRef text(PyObject_Str(value.Get()));
        // The exception's own __str__ may raise. That second error must not stay set in place of
        // the one being described.
        if (!text) PyErr_Clear();
        const std::string message = text ? GetText(text.Get()) : "<no text>";
        return message.empty() ? name : name + ": " + message;
    }

    std::string DescribeWithTraceback() const {
        const PyRef module(PyImport_ImportModule("traceback"));
        // Each step is skipped if the one before it failed, so a single check at the end is
        // enough. The fallback is the text without a traceback.
        const PyRef lines(module ? PyObject_CallMethod(module.Get(), "format_exception", "O", value.Get()) : nullptr);
        const PyRef separator(PyUnicode_FromString(""));
        const PyRef text(lines ? PyUnicode_Join(separator.Get(), lines.Get()) : nullptr);
        if (text) return GetText(text.Get());
        PyErr_Clear();
        return Describe();
    }
};

}  // namespace

PyErrFormatter::~PyErrFormatter() {
    if (_clear) PyErr_Clear();
}

std::string PyErrFormatter::ToString() const {
    PendingError error = PendingError::Take();
    if (!error.type) return "";
    std::string text = _withTraceback ? error.DescribeWithTraceback() : error.Describe();
    // Formatting leaves the error set. Whether it is cleared is up to the destructor.
    error.PutBack();
    return text;
}

PyObject* CheckPy(PyObject* object) {
    if (object != nullptr) return object;
    // This also clears the Python error, so from here on the failure exists only as the C++
    // exception.
    const Welmo::Ref<Ardel::MethodFault> fault = PyCppArdel_GetFault();
    if (!fault)
        throw Welmo::InvalidStateException("A function of the Python interpreter failed without setting an error");
    fault->Raise();
}

void SetErrorFromException() {
    if (PyErr_Occurred() != nullptr) return;
    try {
        // Throws the current exception again just to sort it by type. The handler for
        // std::exception must come last, because it would also catch std::bad_alloc.
        throw;
    } catch (const Ardel::MethodFault::Exception& e) {
        PyCppArdel_SetFault(e.GetFault());
    } catch (const std::bad_alloc&) {
        PyErr_NoMemory();
    } catch (const std::exception& e) {
        Welmo::Ref<Ardel::RuntimeFault> fault(new Ardel::RuntimeFault);
        fault->message = Welmo::GetReadableName(typeid(e)) + ": " + e.what();
        PyCppArdel_SetFault(fault.Get());
    }
}

}  // namespace PyCppArdel

void PyCppArdel_SetFault(Ardel::MethodFault* fault, const void*) {
    using namespace PyCppArdel;
    const PyCallScope scope;
    if (!scope) return;
    try {
        const PyRef exception(PyObject_FromArdelAny(fault));
        // The object's own type is set as the error's class, which is what an `except` clause in a
        // script compares with.
        PyErr_SetObject(reinterpret_cast<PyObject*>(Py_TYPE(exception.Get())), exception.Get());
    } catch (const std::exception& e) {  // the fault's type isn't registered
        PyErr_SetString(PyExc_RuntimeError, (fault->ToString() + ": " + e.what()).c_str());
    }
}

Welmo::Ref<Ardel::MethodFault> PyCppArdel_GetFault() {
    using namespace PyCppArdel;
    const PyCallScope scope;
    // `scope` is declared first and so destroyed last, which means that the references in `error`
    // are dropped while the interpreter may still be used. If the scope can't be entered, the
    // error stays empty and the result is null.
    const PendingError error = scope ? PendingError::Take() : PendingError();
    if (!error.type) return {};
    if (GetDataType(error.value.Get()) != nullptr) {
        try {
            return As<Ardel::MethodFault>(error.value.Get());
        } catch (const Welmo::Exception&) {
            // The script has set a property of the fault to a value of the wrong type. The text of the RuntimeFault
            // below names the property.
        }
    }
    Welmo::Ref<Ardel::RuntimeFault> fault(new Ardel::RuntimeFault);
    fault->message = error.Describe();
    return fault;
}
