// Framework values as interpreter objects and back. Both directions copy, and take the interpreter lock themselves when
// the calling thread doesn't hold it.
//
//   None, str, bool, float, bytes       null and the plain values; text that is not UTF-8 keeps its bytes
//   int                                 the width that is wanted, 64 bits when nothing is; out of range is refused
//   datetime                            a date-time; one without a time zone is UTC
//   objects of ardelbridge.types        data objects and faults, of the same class
//   list                                an array; see PyObject_AsArdelAny
//   ardelbridge.MoRef                   a reference to a managed object
#pragma once

#include <Python.h>

#include <string>
#include <type_traits>

#include "platform/object_framework/any.h"
#include "platform/object_framework/array.h"
#include "platform/object_framework/type.h"

/// The framework value of an object; null for None. What is wanted, an array or a single value of a type, decides how
/// numbers, texts and lists are read, and an empty list becomes an empty array of it. When nothing is wanted, a list of
/// data objects becomes the array of their nearest common class and an empty list an array of texts.
/// Throws TypeMismatchException, which names the property or position, for an object that doesn't fit.
Welmo::Ref<Ardel::Any> PyObject_AsArdelAny(PyObject* object, Ardel::Type* wanted = nullptr, bool array = false);

/// A new reference. Throws InvalidStateException when the interpreter has ended.
PyObject* PyObject_FromArdelAny(const Ardel::Any* value);

namespace PyCppArdel {

/// False for a mandatory plain value: null is none.
bool TakesNoArguments(const Ardel::PropertyInfo& info);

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

/// The object as exactly this class of framework values: a data object, DataArray<ScsiDisk>, Array<std::string>,
/// Primitive<int>, MoRef. None gives null.
template <class T>
Welmo::Ref<T> As(PyObject* object) {
    using Item = ArrayItem<T>;
    Ardel::Type* wanted = Ardel::FindType(Ardel::TypeInfoOf<typename Item::Type>::Get());
    Welmo::Ref<Ardel::Any> value = PyObject_AsArdelAny(object, wanted, Item::kIsArray);
    return Welmo::Ref<T>(Ardel::NarrowAnyTo<T>(value.Get()));
}

}  // namespace PyCppArdel

/// The plain value in an object. Throws TypeMismatchException for another one, None among them.
template <class T>
T PyObject_AsArdelPrimitive(PyObject* object) {
    Welmo::Ref<Ardel::Primitive<T>> value = PyCppArdel::As<Ardel::Primitive<T>>(object);
    if (!value) Welmo::ThrowTypeMismatchException(typeid(T), typeid(nullptr));
    return value->GetValue();
}
