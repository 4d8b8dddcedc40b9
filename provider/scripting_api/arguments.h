// The arguments of the module's functions, read while the interpreter lock is still held:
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

/// A list of data objects. None is refused: it doesn't say what to change.
template <class T>
struct Items {};
/// A value that is needed: None is refused.
template <class T>
struct Needed {};
/// This argument and all after it may be left out.
template <class T>
struct Optional {};

/// How the interpreter reads an argument (Raw, by its format code), and as what the function gets it.
template <class T>
struct Argument {  // a framework value; None is null, and refused in a list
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
struct Argument<Needed<T>> : Argument<T> {
    static Welmo::Ref<T> Convert(PyObject* object) {
        Welmo::Ref<T> value = Argument<T>::Convert(object);
        if (!value) Welmo::ThrowTypeMismatchException(typeid(T), typeid(nullptr));
        return value;
    }
};
template <class T>
struct Argument<Items<T>> : Argument<Needed<Ardel::DataArray<T>>> {};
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

/// The interpreter's own error, which is pending, passes through C++ as this.
struct PendingError : std::exception {
    const char* what() const noexcept override { return "The interpreter refuses the arguments"; }
};

/// Throws PendingError for another number or kind of arguments, and TypeMismatchException for a value that doesn't fit.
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
