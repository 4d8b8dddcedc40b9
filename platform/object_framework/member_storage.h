// Typed access to the members of data objects, for code that only knows the member table of a class.
#pragma once

#include <string>
#include <type_traits>

#include "platform/object_framework/data_object.h"
#include "platform/runtime/optional.h"

namespace Ardel {

/// A member that refers to another value. The data object declares it as a Ref to a specific class. Code that doesn't
/// know this class can use the member as a Ref<Any>: Any is the first base class of all values, so a pointer to a value
/// is also a pointer to its Any.
struct Slot : Welmo::Ref<Any> {
    using Ref::operator=;
    /// Reads the pointer atomically, because another reading thread may be creating an array in this member.
    Any* Get() const { return __atomic_load_n(reinterpret_cast<Any* const*>(this), __ATOMIC_ACQUIRE); }
};
static_assert(sizeof(Slot) == sizeof(Any*));

template <class T>
T& MemberAt(DynamicData* object, const MemberInfo& member) {
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(object) + member.offset);
}
template <class T>
const T& MemberAt(const DynamicData* object, const MemberInfo& member) {
    return *reinterpret_cast<const T*>(reinterpret_cast<const char*>(object) + member.offset);
}

template <class T>
inline constexpr bool IsSlot = std::is_same_v<std::remove_const_t<T>, Slot>;
template <class T>
inline constexpr bool IsOptional = false;
template <class T>
inline constexpr bool IsOptional<Welmo::Optional<T>> = true;
template <class T>
inline constexpr bool IsOptional<const Welmo::Optional<T>> = true;

/// Calls `function` with a reference to the member in this object. The reference has the C++ type in which the member
/// is stored, which is `int` for an enumeration.
template <class Object, class Function>
decltype(auto) WithStorage(Object* object, const MemberInfo& member, Function function) {
    using Welmo::Optional;
    using Welmo::System::DateTime;
    // Strings are checked first, because most members are strings.
    if (member.kind == MemberKind::String) return function(MemberAt<std::string>(object, member));
    if (member.kind == MemberKind::OptionalString) return function(MemberAt<Optional<std::string>>(object, member));
    switch (member.kind) {
        case MemberKind::Bool:
            return function(MemberAt<bool>(object, member));
        case MemberKind::OptionalBool:
            return function(MemberAt<Optional<bool>>(object, member));
        case MemberKind::Int:
        case MemberKind::Enum:
            return function(MemberAt<int>(object, member));
        case MemberKind::OptionalInt:
            return function(MemberAt<Optional<int>>(object, member));
        case MemberKind::Long:
            return function(MemberAt<long>(object, member));
        case MemberKind::OptionalLong:
            return function(MemberAt<Optional<long>>(object, member));
        case MemberKind::Float:
            return function(MemberAt<float>(object, member));
        case MemberKind::OptionalFloat:
            return function(MemberAt<Optional<float>>(object, member));
        case MemberKind::DateTime:
            return function(MemberAt<DateTime>(object, member));
        case MemberKind::OptionalDateTime:
            return function(MemberAt<Optional<DateTime>>(object, member));
        case MemberKind::Binary:
            return function(MemberAt<Binary>(object, member));
        case MemberKind::OptionalBinary:
            return function(MemberAt<Optional<Binary>>(object, member));
        default:
            return function(MemberAt<Slot>(object, member));
    }
}

/// Calls `function.operator()<T>()`, where T is the C++ type for plain values of this kind.
template <class Function>
decltype(auto) WithPlainType(TypeKind kind, Function function) {
    switch (kind) {
        case KIND_BOOL:
            return function.template operator()<bool>();
        case KIND_INT:
            return function.template operator()<int>();
        case KIND_LONG:
            return function.template operator()<long>();
        case KIND_FLOAT:
            return function.template operator()<float>();
        case KIND_STRING:
            return function.template operator()<std::string>();
        case KIND_DATETIME:
            return function.template operator()<Welmo::System::DateTime>();
        default:
            return function.template operator()<Binary>();
    }
}

}  // namespace Ardel
