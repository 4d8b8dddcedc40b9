#include "platform/object_framework/data_object.h"

#include <cstring>
#include <new>
#include <utility>

#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/text.h"
#include "platform/object_framework/type.h"

namespace Ardel {

namespace {

using Welmo::Optional;
using Welmo::System::DateTime;

// A member of any class of counted values, seen as what all of them are. Data classes derive singly, so the pointer is
// the same.
using Slot = Welmo::Ref<Any>;

template <class T>
T& At(DynamicData* object, const MemberInfo& member) {
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(object) + member.offset);
}
template <class T>
const T& At(const DynamicData* object, const MemberInfo& member) {
    return *reinterpret_cast<const T*>(reinterpret_cast<const char*>(object) + member.offset);
}

/// Calls the function with the member's storage in this object, typed by its kind.
template <class Object, class Function>
decltype(auto) WithStorage(Object* object, const MemberInfo& member, Function function) {
    switch (member.kind) {
        case MemberKind::String:
            return function(At<std::string>(object, member));
        case MemberKind::OptionalString:
            return function(At<Optional<std::string>>(object, member));
        case MemberKind::Bool:
            return function(At<bool>(object, member));
        case MemberKind::OptionalBool:
            return function(At<Optional<bool>>(object, member));
        case MemberKind::Int:
        case MemberKind::Enum:
            return function(At<int>(object, member));
        case MemberKind::OptionalInt:
            return function(At<Optional<int>>(object, member));
        case MemberKind::Long:
            return function(At<long>(object, member));
        case MemberKind::OptionalLong:
            return function(At<Optional<long>>(object, member));
        case MemberKind::Float:
            return function(At<float>(object, member));
        case MemberKind::OptionalFloat:
            return function(At<Optional<float>>(object, member));
        case MemberKind::DateTime:
            return function(At<DateTime>(object, member));
        case MemberKind::OptionalDateTime:
            return function(At<Optional<DateTime>>(object, member));
        case MemberKind::Binary:
            return function(At<Binary>(object, member));
        case MemberKind::OptionalBinary:
            return function(At<Optional<Binary>>(object, member));
        default:
            return function(At<Slot>(object, member));
    }
}

template <class T>
inline constexpr bool IsSlot = std::is_same_v<std::remove_const_t<T>, Slot>;
template <class T>
inline constexpr bool IsOptional = false;
template <class T>
inline constexpr bool IsOptional<Optional<T>> = true;
template <class T>
inline constexpr bool IsOptional<const Optional<T>> = true;

/// Equal by content; with the flag, what is unset in the other counts as equal.
template <class T>
bool IsMemberEqual(const T& mine, const T& theirs, const MemberInfo& member, bool ignoreUnsetInOther) {
    if constexpr (IsSlot<T>) {
        if (mine.Get() == nullptr && theirs.Get() == nullptr) return true;
        return AreEqualAnysInt(mine.Get(), theirs.Get(), member.flags, ignoreUnsetInOther);
    } else if constexpr (IsOptional<T>) {
        if (!theirs.IsSet()) return ignoreUnsetInOther || !mine.IsSet();
        return mine.IsSet() && AreEqualValues(mine.GetValue(), theirs.GetValue());
    } else {
        return AreEqualValues(mine, theirs);
    }
}

bool IsEqual(const DynamicData* mine, const DynamicData* theirs, const DataClass& dataClass, bool ignoreUnsetInOther) {
    if (dataClass.parent != nullptr && !IsEqual(mine, theirs, *dataClass.parent, ignoreUnsetInOther)) return false;
    for (std::uint32_t i = 0; i < dataClass.memberCount; i++) {
        const MemberInfo& member = dataClass.members[i];
        const bool equal = WithStorage(mine, member, [&]<class T>(const T& value) {
            return IsMemberEqual(value, At<T>(theirs, member), member, ignoreUnsetInOther);
        });
        if (!equal) return false;
    }
    return true;
}

void Diff(const DynamicData* mine, const DynamicData* theirs, const DataClass& dataClass, const std::string& path,
          PropertyDiffSet& diffSet) {
    if (dataClass.parent != nullptr) Diff(mine, theirs, *dataClass.parent, path, diffSet);
    for (std::uint32_t i = 0; i < dataClass.memberCount; i++) {
        const MemberInfo& member = dataClass.members[i];
        const char* name = dataClass.record->properties[i].name;
        WithStorage(mine, member, [&]<class T>(const T& value) {
            const T& other = At<T>(theirs, member);
            if constexpr (IsSlot<T>) {
                DiffAnyPropertiesInt(value.Get(), other.Get(), path, ("." + std::string(name)).c_str(), member.flags,
                                     diffSet);
            } else if (!IsMemberEqual(value, other, member, false)) {
                diffSet.Add(path + "." + name);
            }
        });
    }
}

/// Raises the type-mismatch exception unless the property takes the value.
void CheckValue(const Any* value, const MemberInfo& member, const PropertyInfo& property) {
    if (value == nullptr || member.kind == MemberKind::Any) return;
    bool fits = false;
    switch (member.kind) {
        case MemberKind::DataObject:
            fits = value->_GetShape() == Shape::DataObject &&
                   DerivesFrom(static_cast<const DynamicData*>(value)->_GetClass(), *property.type);
            break;
        case MemberKind::Reference:
            fits = value->_GetShape() == Shape::Reference;
            break;
        default: {
            // An array of references serves every interface.
            const TypeInfo& items =
                property.type->kind == KIND_MANAGED_OBJECT ? gArdlManagedObjectTypeInfo : *property.type;
            fits = (value->_GetShape() == Shape::Array || value->_GetShape() == Shape::DataArray) &&
                   &value->_GetTypeInfo() == &items;
        }
    }
    if (!fits) Welmo::ThrowTypeMismatchException(DescribeType(property), DescribeClass(*value));
}

}  // namespace

bool DerivesFrom(const DataClass& dataClass, const TypeInfo& ancestor) {
    for (const DataClass* c = &dataClass; c != nullptr; c = c->parent) {
        if (c->record->type == &ancestor) return true;
    }
    return false;
}

Type* DynamicData::_GetType() const { return _GetDataType(); }
DynamicData* DynamicData::_Clone() const { return new DynamicData(*this); }
DataObjectType* DynamicData::_GetDataType() const { return static_cast<DataObjectType*>(*_GetClass().type); }

bool DynamicData::_IsEqual(const Any* other, bool ignoreUnsetInOther) const {
    return IsEqual(this, static_cast<const DynamicData*>(other), _GetClass(), ignoreUnsetInOther);
}

void DynamicData::_DiffProperties(const Any* other, const std::string& path, PropertyDiffSet& diffSet) const {
    Diff(this, static_cast<const DynamicData*>(other), _GetClass(), path, diffSet);
}

void CopyMembers(DynamicData& target, const DynamicData& source, const DataClass& dataClass) {
    for (std::uint32_t i = 0; i < dataClass.memberCount; i++) {
        const MemberInfo& member = dataClass.members[i];
        WithStorage(&source, member, [&]<class T>(const T& value) {
            if constexpr (IsSlot<T>) {
                if (value.Get() != nullptr) At<T>(&target, member) = value->_Clone();
            } else {
                At<T>(&target, member) = value;
            }
        });
    }
}

void GetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return;
    const MemberInfo& member = dataClass.members[index];
    WithStorage(object, member, [&]<class T>(T& value) {
        if constexpr (IsSlot<T>) {
            if (member.kind == MemberKind::Array) EnsureArray(value, member.createArray);
            *static_cast<T*>(variable) = value;
        } else if constexpr (IsOptional<T> && !std::is_same_v<T, Optional<bool>>) {
            *static_cast<std::remove_cvref_t<decltype(value.GetValue())>*>(variable) = value.GetValue();
        } else {
            *static_cast<T*>(variable) = value;
        }
    });
}

void* GetMemberPtr(const DynamicData* object, const DataClass& dataClass, int index) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return nullptr;
    const MemberInfo& member = dataClass.members[index];
    return WithStorage(const_cast<DynamicData*>(object), member, [&]<class T>(T& value) -> void* {
        if constexpr (IsSlot<T>) {
            Any* held = value.Get();
            const bool isEmpty =
                held != nullptr && member.kind == MemberKind::Array && static_cast<AnyArray*>(held)->_GetCount() == 0;
            return isEmpty ? nullptr : held;
        } else if constexpr (IsOptional<T>) {
            return value.IsSet() ? static_cast<void*>(&value) : nullptr;  // the value comes first
        } else {
            return &value;
        }
    });
}

void SetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return;
    const MemberInfo& member = dataClass.members[index];
    WithStorage(object, member, [&]<class T>(T& value) {
        if constexpr (IsSlot<T>) {
            const T& given = *static_cast<const T*>(variable);
            CheckValue(given.Get(), member, dataClass.record->properties[index]);
            value = given;
        } else if constexpr (IsOptional<T> && !std::is_same_v<T, Optional<bool>>) {
            value.SetValue(*static_cast<const std::remove_cvref_t<decltype(value.GetValue())>*>(variable));
        } else {
            value = *static_cast<const T*>(variable);
        }
    });
}

void SwapMember(DynamicData* object, const DataClass& dataClass, int index, void* variable) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return;
    WithStorage(object, dataClass.members[index], [&]<class T>(T& value) {
        if constexpr (IsSlot<T>) {
            value.Swap(*static_cast<T*>(variable));
        } else {
            std::swap(value, *static_cast<T*>(variable));
        }
    });
}

bool IsMemberSet(const DynamicData* object, const DataClass& dataClass, int index) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return true;
    return GetMemberPtr(object, dataClass, index) != nullptr;
}

void ResetMember(DynamicData* object, const DataClass& dataClass, int index) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return;
    const MemberInfo& member = dataClass.members[index];
    if ((member.flags & FLAG_OPTIONAL) == 0) return;
    WithStorage(object, member, []<class T>(T& value) {
        if constexpr (IsSlot<T>) {
            T().Swap(value);  // the property reads as unset before the old value goes
        } else if constexpr (IsOptional<T>) {
            value.Unset();  // the value itself stays where it is
        }
    });
}

}  // namespace Ardel
