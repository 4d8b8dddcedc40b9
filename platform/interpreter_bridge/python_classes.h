// The classes by which scripts know the API's types, made from the registered types on first use. Everything is called
// with the interpreter lock held; what is returned is borrowed and lives as long as the interpreter.
#pragma once

#include <Python.h>

#include <string_view>

#include "platform/object_framework/type.h"

namespace PyCppArdel {

/// The class of a data object, fault, enumeration or interface.
PyObject* GetClass(Ardel::Type* type);

/// The type for whose class, or class derived from it, the object is an instance; null when it is none.
Ardel::DataObjectType* GetDataType(PyObject* object);

/// The interface named by its class or by a name: "Kor.Task", "kor.Task", "Task". Throws NotFoundException.
Ardel::ManagedObjectType* GetInterface(PyObject* classOrName);

/// ardelbridge.types, through which scripts reach all classes, and ardelbridge.MoRef.
PyObject* GetTypes();
PyObject* GetMoRefClass();

}  // namespace PyCppArdel
