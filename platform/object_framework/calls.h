// Templates that generated client stubs and dispatchers use to call methods. They convert arguments and results between
// C++ values and Any objects. A file that uses these templates must include the classes of the arguments and results.
#pragma once

#include <concepts>
#include <cstddef>
#include <span>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "platform/object_framework/any.h"
#include "platform/object_framework/array.h"
#include "platform/object_framework/managed_object.h"

namespace Ardel {

template <class T>
concept Plain = std::same_as<T, bool> || std::same_as<T, int> || std::same_as<T, long> || std::same_as<T, float> ||
                std::same_as<T, std::string> || std::same_as<T, Binary> || std::same_as<T, Welmo::System::DateTime>;

template <class T>
struct IsOptionalValue : std::false_type {};
template <class T>
struct IsOptionalValue<Welmo::Optional<T>> : std::true_type {
    using Value = T;
};
template <class T>
struct IsRefValue : std::false_type {};
template <class T>
struct IsRefValue<Welmo::Ref<T>> : std::true_type {
    using Value = T;
};

/// Converts a C++ value into an Any. A plain value becomes a Primitive, and an unset optional value becomes null.
/// Objects, references and arrays are returned unchanged.
template <class T>
Welmo::Ref<Any> Box(const T& value) {
    if constexpr (Plain<T>) {
        return Welmo::Ref<Any>(Primitive<T>::Get(value));
    } else if constexpr (IsOptionalValue<T>::value) {
        return value.IsSet() ? Box(value.GetValue()) : Welmo::Ref<Any>();
    } else if constexpr (IsRefValue<T>::value) {
        return Welmo::Ref<Any>(value.Get());
    } else {
        static_assert(std::is_pointer_v<T> && std::is_base_of_v<Any, std::remove_pointer_t<T>>);
        return Welmo::Ref<Any>(value);
    }
}

/// Converts an Any into a C++ value. This is the reverse of Box(). Throws TypeMismatchException if the value has
/// another type, or if it is null and T is a plain type.
template <class T>
T Unbox(Any* value) {
    if constexpr (Plain<T>) {
        if (value == nullptr) Welmo::ThrowTypeMismatchException(typeid(T), typeid(nullptr));
        return NarrowAnyTo<Primitive<T>>(value)->GetValue();
    } else if constexpr (IsOptionalValue<T>::value) {
        if (value == nullptr) return T();
        return T(Unbox<typename IsOptionalValue<T>::Value>(value));
    } else if constexpr (std::same_as<T, Any*>) {
        return value;
    } else {
        return NarrowAnyTo<std::remove_pointer_t<T>>(value);
    }
}

template <class... Arguments>
ArgumentList BoxArguments(const Arguments&... arguments) {
    ArgumentList list;
    list.reserve(sizeof...(arguments));
    (list.push_back(Box(arguments)), ...);
    return list;
}

/// Calls a method that returns nothing, through a client stub.
template <class... Arguments>
void Call(StubImpl* stub, ManagedMethod* method, const Arguments&... arguments) {
    stub->_Invoke_Task(method, BoxArguments(arguments...));
}

/// Calls a method that returns a plain value or an optional one.
template <class Result, class... Arguments>
Result CallFor(StubImpl* stub, ManagedMethod* method, const Arguments&... arguments) {
    Welmo::Ref<Any> returned;
    stub->_Invoke_Task(method, BoxArguments(arguments...), returned);
    return Unbox<Result>(returned.Get());
}

/// Calls a method that returns an object, a reference or an array, and stores it in `result`. If the method returns
/// null instead of an array, `result` becomes an empty array. If the call fails, `result` is unchanged.
template <class Result, class... Arguments>
void CallInto(Welmo::Ref<Result>& result, StubImpl* stub, ManagedMethod* method, const Arguments&... arguments) {
    Welmo::Ref<Any> returned;
    stub->_Invoke_Task(method, BoxArguments(arguments...), returned);
    Result* narrowed = Unbox<Result*>(returned.Get());
    if constexpr (std::is_base_of_v<AnyArray, Result>) {
        if (narrowed == nullptr) narrowed = new Result;
    }
    result = narrowed;
}

/// Calls a method on another thread. `completion` and `item` have the same meaning as in StubImpl::_StartInvoke().
template <class... Arguments>
void StartCall(StubImpl* stub, ManagedMethod* method, const Completion& completion,
               Welmo::Ref<Welmo::System::ScheduledItem>& item, const Arguments&... arguments) {
    stub->_StartInvoke_Task(method, BoxArguments(arguments...), completion, item);
}

/// A method or a property of an interface, in a form that can be called with a list of Any objects.
template <class Interface>
struct Operation {
    void (*invoke)(Interface& object, const ArgumentList& arguments, Welmo::Ref<Any>& result);
    std::size_t parameterCount;
};

template <class... Parameters>
struct LastOf : std::tuple_element<sizeof...(Parameters) - 1, std::tuple<Parameters...>> {};
template <>
struct LastOf<> : std::type_identity<void> {};

template <class Interface, auto Method, class Signature = decltype(Method)>
struct Dispatch;

template <class Interface, auto Method, class Returned, class... Parameters>
struct Dispatch<Interface, Method, Returned (Interface::*)(Parameters...)> {
    // Methods that return an object, a reference or an array store it in their last parameter. Only this parameter is a
    // non-const reference.
    using LastParameter = typename LastOf<Parameters...>::type;
    static constexpr bool kHasOutput =
        std::is_lvalue_reference_v<LastParameter> && !std::is_const_v<std::remove_reference_t<LastParameter>>;
    static constexpr std::size_t kCount = sizeof...(Parameters) - (kHasOutput ? 1 : 0);
    using Values = std::tuple<std::remove_cvref_t<Parameters>...>;

    static void Invoke(Interface& object, const ArgumentList& arguments, Welmo::Ref<Any>& result) {
        if constexpr (kHasOutput) {
            std::remove_reference_t<LastParameter> output;
            CallMethod(object, arguments, std::make_index_sequence<kCount>(), output);
            result = output.Get();
        } else if constexpr (std::is_void_v<Returned>) {
            CallMethod(object, arguments, std::make_index_sequence<kCount>());
        } else {
            result = Box(CallMethod(object, arguments, std::make_index_sequence<kCount>()));
        }
    }

private:
    template <std::size_t... I, class... Output>
    static Returned CallMethod(Interface& object, const ArgumentList& arguments, std::index_sequence<I...>,
                               Output&... output) {
        // The braces ensure that the arguments are converted in order. An exception therefore always names the first
        // wrong argument.
        [[maybe_unused]] std::tuple<std::tuple_element_t<I, Values>...> values{
            Unbox<std::tuple_element_t<I, Values>>(arguments[I].Get())...};
        return (object.*Method)(std::get<I>(values)..., output...);
    }
};

/// One entry of an interface's dispatch table. The table contains the methods in the order of their declaration, then
/// the properties.
template <class Interface, auto Method>
inline constexpr Operation<Interface> kOperation{&Dispatch<Interface, Method>::Invoke,
                                                 Dispatch<Interface, Method>::kCount};

/// Throws InvalidArgument if no operation has this index.
void CheckOperationIndex(int index, std::size_t operationCount);
/// Throws InvalidArgument if the number of arguments is wrong.
void CheckArgumentCount(std::size_t expected, std::size_t given);

/// Calls the method or property at position `index` of an interface's dispatch table, and stores its result in
/// `result`. `result` becomes null if the method returns nothing or throws. Throws TypeMismatchException if `object`
/// doesn't implement the interface or an argument has the wrong type, and InvalidArgument if `index` or the number of
/// arguments is wrong.
template <class Interface>
void InvokeOperation(std::span<const Operation<Interface>> operations, ManagedObject* object, int index,
                     const ArgumentList& arguments, Welmo::Ref<Any>& result) {
    result = nullptr;
    auto* served = dynamic_cast<Interface*>(object);
    if (served == nullptr) {
        Welmo::ThrowTypeMismatchException(typeid(Interface), object != nullptr ? typeid(*object) : typeid(nullptr));
    }
    CheckOperationIndex(index, operations.size());
    const Operation<Interface>& operation = operations[static_cast<std::size_t>(index)];
    CheckArgumentCount(operation.parameterCount, arguments.size());
    operation.invoke(*served, arguments, result);
}

}  // namespace Ardel
