#include "platform/interpreter_bridge/py_mo_manager.h"

#include <cctype>
#include <map>
#include <optional>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_values.h"
#include "platform/interpreter_bridge/python_classes.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/text.h"
#include "platform/runtime/application.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"

namespace PyCppArdel {

using Ardel::Any;
using Ardel::ManagedMethod;
using Ardel::ManagedObject;
using Welmo::Ref;

/// A managed object that a script has implemented. Forwards all calls to the script.
class ScriptObject : public Ardel::ManagedObjectImpl {
public:
    ScriptObject(std::string id, Ardel::ManagedObjectType* interface, PyObject* object)
        : ManagedObjectImpl(std::move(id)), _interface(interface), _object(object) {}

    Ardel::ManagedObjectType* _GetType() const override { return _interface; }

    /// Calls the method of the script's object. If it raises an exception, throws it as a fault.
    Ref<Any> Call(ManagedMethod* method, const Ardel::ArgumentList& arguments);

private:
    Ardel::ManagedObjectType* const _interface;
    const PyCallable _object;
};

std::string GetOperationName(const ManagedMethod& method) {
    std::string name = method.GetName();
    name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
    return method.GetInfo() != nullptr ? name : "Get" + name;
}

Ref<Any> ScriptObject::Call(ManagedMethod* method, const Ardel::ArgumentList& arguments) {
    const PyCallScope scope;
    if (!scope) throw Welmo::InvalidStateException("The Python interpreter isn't running or is shutting down");
    const std::string name = GetOperationName(*method);
    const PyRef function(PyObject_GetAttrString(_object.Get(), name.c_str()));
    if (!function) {
        PyErr_Clear();
        Ardel::ThrowNotImplemented();
    }
    const PyRef tuple(CheckPy(PyTuple_New(static_cast<Py_ssize_t>(arguments.size()))));
    for (std::size_t i = 0; i < arguments.size(); i++) {
        PyTuple_SET_ITEM(tuple.Get(), static_cast<Py_ssize_t>(i), PyObject_FromArdelAny(arguments[i].Get()));
    }
    // Get the class before the call. If it doesn't exist yet, it is created by running a script, and no script may run
    // while a Python error is set.
    PyObject* const faultClass = GetClass(Ardel::FindType(gArdlMethodFaultTypeInfo));
    const PyRef returned = CallFunction(function.Get(), tuple.Get());
    if (!returned && PyErr_ExceptionMatches(faultClass) == 0) {
        // The caller gets only the text of the error, so log the traceback as well.
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "%1 of %2 failed: %3", name, _GetRef()->GetId(),
                                                    PyErrFormatter(true, false));
    }
    CheckPy(returned.Get());
    // A task method returns a reference to its task. The result type that the interface declares is the type of the
    // finished task's result.
    if (method->IsTask()) return Ref<Any>(As<Ardel::MoRef>(returned.Get()).Get());
    const Ardel::PropertyInfo& wanted = method->GetResult();
    if (wanted.type == nullptr) return {};
    Ref<Any> result = PyObject_AsArdelAny(returned.Get(), Ardel::FindType(*wanted.type), wanted.IsArray());
    if (!result && !AcceptsNone(wanted)) {
        Welmo::ThrowTypeMismatchException(Ardel::DescribeType(wanted), "None from " + name);
    }
    return result;
}

struct PyMoManager::State {
    struct Entry {
        Ref<ScriptObject> script;
        /// The C++ object that was last registered with RegisterOverride(). It is served instead of `script`, which
        /// still handles all methods without an override.
        Ref<ManagedObject> overrider;
        std::map<const ManagedMethod*, Ref<ManagedObject>> overrides;
        std::map<const ManagedMethod*, Interceptor> interceptors;
    };

    /// The possible handlers of a call. At most one of `object` and `script` is set.
    struct Candidates {
        Interceptor interceptor;
        Ref<ManagedObject> object;
        Ref<ScriptObject> script;
    };

    Candidates Find(ManagedObject* served, const ManagedMethod* method) {
        Welmo::System::ScopedLock guard(lock);
        const auto found = entries.find(served->_GetRef()->GetId());
        if (found == entries.end()) return {{}, served, {}};
        const Entry& entry = found->second;
        Candidates result;
        if (const auto i = entry.interceptors.find(method); i != entry.interceptors.end())
            result.interceptor = i->second;
        if (const auto i = entry.overrides.find(method); i != entry.overrides.end()) {
            result.object = i->second;
        } else if (served != entry.overrider.Get() && served != entry.script.Get()) {
            result.object = served;
        } else {
            result.script = entry.script;
        }
        return result;
    }

    void Answer(ManagedObject* served, ManagedMethod* method, Ardel::ArgumentList& arguments, Ref<Any>& result) {
        const OpIdOnStack opId("", PyCppArdel_GetRequestContext("operationID"));
        const Candidates candidates = Find(served, method);
        if (candidates.interceptor && candidates.interceptor(served->_GetRef(), method, arguments, result)) return;
        if (candidates.object) {
            const Ardel::ManagedTypeInfo& record = method->GetOwner()->GetRecord();
            record.invokeMethod(candidates.object.Get(), method->GetIndex(), arguments, result);
        } else if (candidates.script) {
            result = candidates.script->Call(method, arguments);
        } else {
            Ardel::ThrowNotImplemented();
        }
    }

    Welmo::System::MutexValue lock;
    std::map<std::string, Entry> entries GUARDED_BY(lock);
};

PyMoManager::PyMoManager() : _state(new State) {
    Ardel::GetAdapterServer()->SetRouter([state = _state](ManagedObject* object, ManagedMethod* method,
                                                          Ardel::ArgumentList& arguments, Ref<Any>& result) {
        state->Answer(object, method, arguments, result);
        return true;
    });
}

PyMoManager* PyMoManager::Instance() {
    static PyMoManager* const manager = new PyMoManager;
    return manager;
}

void PyMoManager::RegisterOverride(ManagedObject* object, const std::string& wireMethod) {
    const ManagedMethod* method = object->_GetType()->GetWsdlMethod(wireMethod);
    if (method == nullptr) {
        throw Welmo::NotFoundException(std::string(object->_GetType()->GetName()) + " has no method " + wireMethod);
    }
    Ref<ManagedObject> previous = object;
    {
        Welmo::System::ScopedLock guard(_state->lock);
        State::Entry& entry = _state->entries[object->_GetRef()->GetId()];
        entry.overrides[method] = object;
        previous.Swap(entry.overrider);
    }
    if (previous == object) return;
    Ardel::GetAdapterServer()->Register(object);
    if (previous) Ardel::GetAdapterServer()->Unregister(previous.Get());
}

void PyMoManager::RegisterInterceptor(const std::string& id, ManagedMethod* method, Interceptor interceptor) {
    Welmo::System::ScopedLock guard(_state->lock);
    _state->entries[id].interceptors[method].swap(interceptor);
}

void PyMoManager::Serve(const std::string& id, Ardel::ManagedObjectType* interface, PyObject* object) {
    Ref<ScriptObject> script(new ScriptObject(id, interface, object));
    Ref<ScriptObject> previous = script;
    {
        Welmo::System::ScopedLock guard(_state->lock);
        previous.Swap(_state->entries[id].script);
    }
    // If a C++ object is already served under this id, keep it. The server would otherwise replace it with the newer
    // object.
    const Ref<ManagedObject> found = MoManager::Find(id);
    if (!found || dynamic_cast<ScriptObject*>(found.Get()) != nullptr)
        Ardel::GetAdapterServer()->Register(script.Get());
    if (previous) Ardel::GetAdapterServer()->Unregister(previous.Get());
}

Ref<ManagedObject> MoManager::Find(const std::string& id) {
    const Welmo::Service::Application* application = Welmo::Service::GetApp();
    const Ref<Welmo::Object> found = application != nullptr ? application->Find(id) : nullptr;
    return Ref<ManagedObject>(dynamic_cast<ManagedObject*>(found.Get()));
}

Ref<ManagedObject> MoManager::CreatePyMoStub(Ardel::MoRef* ref) {
    if (ref->GetType() == nullptr) throw Welmo::NotFoundException("The interface of " + ref->GetId() + " is unknown");
    const Ref<Ardel::StubAdapter> adapter(new Ardel::LocalAdapter(Ardel::GetAdapterServer(), "pexamgmtd"));
    return ref->GetType()->CreateStub(ref, adapter.Get(), Ardel::CreateRequestContext().Get());
}

}  // namespace PyCppArdel
