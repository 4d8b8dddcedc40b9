// Converts values between Python and the object framework. Both directions copy the value. These functions take the
// interpreter lock themselves if the calling thread doesn't hold it.
//
//   Python                          object framework
//   None                            null
//   str, bool, float, bytes         the same plain value; text that isn't UTF-8 keeps its bytes
//   int                             an integer of the expected width, or 64 bits if no type is expected
//   datetime                        a date-time; without a time zone, it is taken as UTC
//   object of ardelbridge.types     a data object or fault of the same class
//   list                            an array; see PyObject_AsArdelAny()
//   ardelbridge.MoRef               a reference to a managed object
#pragma once

#include <Python.h>

#include <string>
#include <type_traits>

#include "platform/object_framework/any.h"
#include "platform/object_framework/array.h"
#include "platform/object_framework/type.h"

/// Converts a Python object to a value of the object framework. Returns null for None. Throws TypeMismatchException,
/// which names the property or list position, if the object doesn't have the expected type or a number is out of range.
///
/// `wanted` is the expected type. If `array` is true, an array of this type is expected. If `wanted` is null, any type
/// is accepted. In that case, a list of data objects becomes an array of their nearest common base class, and an empty
/// list becomes an array of strings.
Welmo::Ref<Ardel::Any> PyObject_AsArdelAny(PyObject* object, Ardel::Type* wanted = nullptr, bool array = false);

/// Converts a value of the object framework to a Python object, and returns a new reference to it. Throws
/// InvalidStateException if there is no interpreter or it is shutting down.
PyObject* PyObject_FromArdelAny(const Ardel::Any* value);

namespace PyCppArdel {

/// Converts an argument of a call to the type of its parameter. Returns null for None. If the argument doesn't have
/// this type, throws a RuntimeFault that names the method and the parameter.
Welmo::Ref<Ardel::Any> ConvertArgument(PyObject* argument, const Ardel::PropertyInfo& parameter,
                                       const std::string& method);

/// Returns true if None is allowed as the value of this property. It isn't allowed for mandatory numbers, strings and
/// other plain values.
bool AcceptsNone(const Ardel::PropertyInfo& info);

template <class T>
struct ArrayItem {
    using Type = T;
    static constexpr bool kIsArray = false;
};
template <class T>
struct ArrayItem<Ardel::Array<T>> {
    using Type = T;
    static constexpr bool kIsArray = true;
};
template <class T>
struct ArrayItem<Ardel::DataArray<T>> {
    using Type = T;
    static constexpr bool kIsArray = true;
};
template <class T>
struct ArrayItem<Ardel::Primitive<T>> {
    using Type = T;
    static constexpr bool kIsArray = false;
};

/// Converts a Python object to the class T, such as ScsiDisk, DataArray<ScsiDisk>, Array<std::string>, Primitive<int>
/// or MoRef. Returns null for None. Throws TypeMismatchException if the object has another type.
template <class T>
Welmo::Ref<T> As(PyObject* object) {
    using Item = ArrayItem<T>;
    Ardel::Type* wanted = Ardel::FindType(Ardel::TypeInfoOf<typename Item::Type>::Get());
    Welmo::Ref<Ardel::Any> value = PyObject_AsArdelAny(object, wanted, Item::kIsArray);
    return Welmo::Ref<T>(Ardel::NarrowAnyTo<T>(value.Get()));
}

}  // namespace PyCppArdel

/// Returns the plain value of a Python object. Throws TypeMismatchException if the object has another type or is None.
template <class T>
T PyObject_AsArdelPrimitive(PyObject* object) {
    Welmo::Ref<Ardel::Primitive<T>> value = PyCppArdel::As<Ardel::Primitive<T>>(object);
    if (!value) Welmo::ThrowTypeMismatchException(typeid(T), typeid(nullptr));
    return value->GetValue();
}
