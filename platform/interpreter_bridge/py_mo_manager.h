// Decides whether C++ or a script handles a call to a managed object.
#pragma once

#include <Python.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/object_framework/managed_object.h"

namespace PyCppArdel {

/// Passes each call to a managed object of this process to the first handler that exists:
/// - the interceptor for the object and method, if it returns true
/// - the C++ object that was registered with RegisterOverride() for the method
/// - any other C++ object that is served under the same id
/// - the Python object that was registered with Serve(), if it has a method for the call. The method has the same name
///   as the C++ function, and gets the same arguments in the same order.
///
/// The caller's privileges are checked first. If there is no handler, the call fails with NotImplemented. The handler
/// runs under the operation id of the request. C++ handlers run without the interpreter lock.
///
/// Handlers can be registered in any order. Registering a handler again replaces the earlier one.
class PyMoManager {
public:
    /// Handles a call: sets `result` and returns true, or returns false to pass the call to the next handler.
    using Interceptor =
        std::function<bool(Ardel::MoRef* ref, Ardel::ManagedMethod* method,
                           std::vector<Welmo::Ref<Ardel::Any>>& arguments, Welmo::Ref<Ardel::Any>& result)>;

    static PyMoManager* Instance();

    /// Makes `object` handle calls of this method to the managed object with the same id. `wireMethod` is the method's
    /// name in messages, such as "TaskCancel". Throws NotFoundException if the object's interface has no such method.
    void RegisterOverride(Ardel::ManagedObject* object, const std::string& wireMethod);
    void RegisterInterceptor(const std::string& id, Ardel::ManagedMethod* method, Interceptor interceptor);
    /// Serves a Python object as the managed object `id`. The caller must hold the interpreter lock.
    void Serve(const std::string& id, Ardel::ManagedObjectType* interface, PyObject* object);

private:
    struct State;
    PyMoManager();

    State* const _state;
};

/// Returns the name that a Python method must have to implement this method or property getter, such as "CreateTask" or
/// "GetConfig". The C++ function has the same name.
std::string GetOperationName(const Ardel::ManagedMethod& method);

struct MoManager {
    /// Returns the managed object that this process serves under this id, or null if there is none. It doesn't matter
    /// whether C++ or a script handles its calls.
    static Welmo::Ref<Ardel::ManagedObject> Find(const std::string& id);
    /// Creates a client stub for a managed object that this process serves. It doesn't matter whether C++ or a script
    /// handles the object's calls. Throws NotFoundException if the object's interface is unknown.
    static Welmo::Ref<Ardel::ManagedObject> CreatePyMoStub(Ardel::MoRef* ref);
};

}  // namespace PyCppArdel
