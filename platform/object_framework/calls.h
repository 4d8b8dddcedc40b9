// How typed calls become boxed ones and back. The generated stubs and dispatchers are one line each on top of this.
// Whoever instantiates it has included the classes that the call passes.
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

/// The value in a box; null for an unset optional. Objects, references and arrays go as they are.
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

/// Takes a value out of its box, or narrows a pointer; the reverse of Box. A box of another type, or none for a
/// mandatory plain value, raises the type-mismatch exception.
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

/// A stub's call without result.
template <class... Arguments>
void Call(StubImpl* stub, ManagedMethod* method, const Arguments&... arguments) {
    stub->_Invoke_Task(method, BoxArguments(arguments...));
}

/// A stub's call that returns a plain value.
template <class Result, class... Arguments>
Result CallFor(StubImpl* stub, ManagedMethod* method, const Arguments&... arguments) {
    Welmo::Ref<Any> returned;
    stub->_Invoke_Task(method, BoxArguments(arguments...), returned);
    return Unbox<Result>(returned.Get());
}

/// A stub's call whose result is an object, a reference or an array. An absent array becomes an empty one. When the
/// call fails, the result keeps what it held.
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

/// A stub's asynchronous call.
template <class... Arguments>
void StartCall(StubImpl* stub, ManagedMethod* method, const Completion& completion,
               Welmo::Ref<Welmo::System::ScheduledItem>& item, const Arguments&... arguments) {
    stub->_StartInvoke_Task(method, BoxArguments(arguments...), completion, item);
}

/// One operation of an interface, called with boxed arguments.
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
    // A result that is no plain value is written to a last parameter, the only one passed by a reference that can be
    // written.
    using LastParameter = typename LastOf<Parameters...>::type;
    static constexpr bool kDelivers =
        std::is_lvalue_reference_v<LastParameter> && !std::is_const_v<std::remove_reference_t<LastParameter>>;
    static constexpr std::size_t kCount = sizeof...(Parameters) - (kDelivers ? 1 : 0);
    using Values = std::tuple<std::remove_cvref_t<Parameters>...>;

    static void Invoke(Interface& object, const ArgumentList& arguments, Welmo::Ref<Any>& result) {
        if constexpr (kDelivers) {
            std::remove_reference_t<LastParameter> delivered;
            With(object, arguments, std::make_index_sequence<kCount>(), delivered);
            result = delivered.Get();
        } else if constexpr (std::is_void_v<Returned>) {
            With(object, arguments, std::make_index_sequence<kCount>());
        } else {
            result = Box(With(object, arguments, std::make_index_sequence<kCount>()));
        }
    }

private:
    template <std::size_t... I, class... Delivered>
    static Returned With(Interface& object, const ArgumentList& arguments, std::index_sequence<I...>,
                         Delivered&... delivered) {
        // Taken out of their boxes in order, so that the first wrong one is the one reported.
        [[maybe_unused]] std::tuple<std::tuple_element_t<I, Values>...> values{
            Unbox<std::tuple_element_t<I, Values>>(arguments[I].Get())...};
        return (object.*Method)(std::get<I>(values)..., delivered...);
    }
};

/// A row of an interface's dispatch table: methods in declaration order, then property getters.
template <class Interface, auto Method>
inline constexpr Operation<Interface> kOperation{&Dispatch<Interface, Method>::Invoke,
                                                 Dispatch<Interface, Method>::kCount};

/// Raises the fault for an index that names no operation, or for too few or too many arguments.
void CheckCall(int index, std::size_t operationCount);
void CheckArgumentCount(std::size_t expected, std::size_t given);

/// An interface's dispatcher: empties the result, narrows the object, and calls the operation of that index.
template <class Interface>
void InvokeOperation(std::span<const Operation<Interface>> operations, ManagedObject* object, int index,
                     const ArgumentList& arguments, Welmo::Ref<Any>& result) {
    result = nullptr;
    auto* served = dynamic_cast<Interface*>(object);
    if (served == nullptr) {
        Welmo::ThrowTypeMismatchException(typeid(Interface), object != nullptr ? typeid(*object) : typeid(nullptr));
    }
    CheckCall(index, operations.size());
    const Operation<Interface>& operation = operations[static_cast<std::size_t>(index)];
    CheckArgumentCount(operation.parameterCount, arguments.size());
    operation.invoke(*served, arguments, result);
}

}  // namespace Ardel
