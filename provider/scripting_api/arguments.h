// Reads the arguments that a script passes to a function of the module. Hold the interpreter lock while you call
// Read():
//
//     const auto [disks, specification, seconds, taskId] =
//         Read<Items<ScsiDisk>, MaintenanceSpec, int, std::string>(arguments);
#pragma once

#include <Python.h>

#include <optional>
#include <string>
#include <tuple>

#include "platform/interpreter_bridge/py_values.h"
#include "platform/object_framework/null_items.h"

namespace PyPexa {

/// Use Items<T> with Read() for an argument that is a list of data objects. Python's `None` isn't accepted.
template <class T>
struct Items {};
/// Use Required<T> with Read() for an argument that must not be None.
template <class T>
struct Required {};
/// Use Optional<T> with Read() for an argument that the script can omit. All arguments after it can be omitted, too.
template <class T>
struct Optional {};

/// Describes how to read an argument of type T. `kFormat` is its format code for PyArg_ParseTuple(), which returns a
/// `Raw`, and Convert() turns this into the C++ value.
///
/// The primary template reads a value of the object framework. None becomes null, but isn't allowed inside a list.
template <class T>
struct Argument {
    static constexpr const char* kFormat = "O";
    using Raw = PyObject*;
    static Welmo::Ref<T> Convert(PyObject* object) {
        Welmo::Ref<T> value = PyCppArdel::As<T>(object);
        if (value && Ardel::HasNullItem(*value)) Welmo::ThrowTypeMismatchException(typeid(T), typeid(nullptr));
        return value;
    }
};
template <>
struct Argument<std::string> {
    static constexpr const char* kFormat = "s";
    using Raw = const char*;
    static std::string Convert(const char* text) { return text; }
};
template <>
struct Argument<int> {
    static constexpr const char* kFormat = "i";
    using Raw = int;
    static int Convert(int number) { return number; }
};
template <class T>
struct Argument<Required<T>> : Argument<T> {
    static Welmo::Ref<T> Convert(PyObject* object) {
        Welmo::Ref<T> value = Argument<T>::Convert(object);
        if (!value) Welmo::ThrowTypeMismatchException(typeid(T), typeid(nullptr));
        return value;
    }
};
template <class T>
struct Argument<Items<T>> : Argument<Required<Ardel::DataArray<T>>> {};
template <class T>
struct Argument<Optional<T>> {
    static constexpr const char* kFormat = Argument<T>::kFormat;
    using Raw = typename Argument<T>::Raw;
    using Value = decltype(Argument<T>::Convert(Raw()));
    static std::optional<Value> Convert(Raw raw) {
        return raw ? std::optional(Argument<T>::Convert(raw)) : std::nullopt;
    }
};

template <class T>
inline constexpr bool kIsOptional = false;
template <class T>
inline constexpr bool kIsOptional<Optional<T>> = true;

/// Thrown when a function of Python's C API has failed and has already set the Python error. The script gets that
/// error.
struct PendingError : std::exception {
    const char* what() const noexcept override { return "A function of the Python interpreter failed"; }
};

/// Converts the arguments of a Python call to the types T. Throws PendingError if the script passed too many or too few
/// arguments, or if Python can't convert one, and TypeMismatchException if an API object has the wrong type.
template <class... T>
auto Read(PyObject* arguments) {
    std::string format;
    ((format += kIsOptional<T> && format.find('|') == std::string::npos ? std::string("|") + Argument<T>::kFormat
                                                                        : Argument<T>::kFormat),
     ...);
    std::tuple<typename Argument<T>::Raw...> raw{};
    const auto parse = [&](auto&... items) { return PyArg_ParseTuple(arguments, format.c_str(), &items...); };
    if (std::apply(parse, raw) == 0) throw PendingError();
    return std::apply([](auto... items) { return std::tuple(Argument<T>::Convert(items)...); }, raw);
}

}  // namespace PyPexa
