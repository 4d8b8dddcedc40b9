// Who answers the calls of managed objects: C++ or scripts.
#pragma once

#include <Python.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/object_framework/managed_object.h"

namespace PyCppArdel {

/// A served call, once the caller's privileges are checked, is answered by the first of these that there is:
/// the interceptor of this object and method, if it returns true; the C++ object that overrides the method; the C++
/// object that is served under the id; the method of the script's object, named like the C++ operation, with the
/// arguments in order. Otherwise the call ends in NotImplemented. It runs under the request's operation id, without
/// the interpreter lock.
///
/// Registering again replaces. The order of registering and of serving the script's object doesn't matter.
class PyMoManager {
public:
    /// Sets the result and returns true, or returns false to let the call go on.
    using Interceptor =
        std::function<bool(Ardel::MoRef* ref, Ardel::ManagedMethod* method,
                           std::vector<Welmo::Ref<Ardel::Any>>& arguments, Welmo::Ref<Ardel::Any>& result)>;

    static PyMoManager* Instance();

    /// The object answers this method of the managed object of its id. Throws NotFoundException when its interface has
    /// no such method.
    void RegisterOverride(Ardel::ManagedObject* object, const std::string& wireMethod);
    void RegisterInterceptor(const std::string& id, Ardel::ManagedMethod* method, Interceptor interceptor);
    /// Serves a script's object. Called with the interpreter lock held.
    void Serve(const std::string& id, Ardel::ManagedObjectType* interface, PyObject* object);

private:
    struct State;
    PyMoManager();

    State* const _state;
};

/// What scripts call a method or property getter: its C++ operation, "CreateTask", "GetConfig".
std::string GetOperationName(const Ardel::ManagedMethod& method);

struct MoManager {
    /// The managed object that this process serves under the id, whoever answers for it; null when there is none.
    static Welmo::Ref<Ardel::ManagedObject> Find(const std::string& id);
    /// A client stub that calls the managed object served in this process, whoever answers for it.
    static Welmo::Ref<Ardel::ManagedObject> CreatePyMoStub(Ardel::MoRef* ref);
};

}  // namespace PyCppArdel
