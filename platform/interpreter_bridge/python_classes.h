// The Python classes that represent the API's types. Each class is created when it is first used.
//
// The caller must hold the interpreter lock. All returned Python objects are borrowed references, which are valid as
// long as the interpreter runs.
#pragma once

#include <Python.h>

#include <string>

#include "platform/object_framework/type.h"

namespace PyCppArdel {

/// Returns the class of a data object, fault, enumeration or interface.
PyObject* GetClass(Ardel::Type* type);

/// Returns the type's name in scripts. For example, the type "kor.host.ScsiDisk" has the name "Kor.Host.ScsiDisk".
std::string GetScriptName(const Ardel::TypeInfo& type);

/// Returns the API type of a data object or fault. If a script has defined the object's class itself, returns the
/// nearest API type from which the class is derived. Returns null for any other object.
Ardel::DataObjectType* GetDataType(PyObject* object);

/// Returns the interface with this Python class or name. The name can be written as "Kor.Task", "kor.Task" or "Task".
/// Throws NotFoundException if there is no such interface.
Ardel::ManagedObjectType* GetInterface(PyObject* classOrName);

/// Returns `ardelbridge.types`, through which scripts find all classes.
PyObject* GetTypes();
/// Returns `ardelbridge.MoRef`, the class of references to managed objects.
PyObject* GetMoRefClass();

}  // namespace PyCppArdel
