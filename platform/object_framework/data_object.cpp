/*
 * Copies, compares and changes data objects of any class by walking the member tables of their
 * DataClass. WithStorage turns a MemberInfo into a reference of the right C++ type and hands it to
 * a lambda, which picks its branch at compile time: a slot that refers to another value, an
 * Optional, or a plain value. Comparisons and diffs follow the `parent` chain, while copying and
 * access by index cover just the members that one class declares. An index means the same in
 * `members` and in `record->properties`, so both tables must have the same order.
 */
#include "platform/object_framework/data_object.h"

#include <cstring>
#include <new>
#include <utility>

#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/text.h"
#include "platform/object_framework/type.h"

namespace Ardel {

namespace {

/// Compares the value of a member in two objects. If `ignoreUnsetInOther` is true and `theirs` is unset, the values are
/// considered equal.
template <class T>
bool IsMemberEqual(const T& mine, const T& theirs, const MemberInfo& member, bool ignoreUnsetInOther) {
    if constexpr (IsSlot<T>) {
        // The same pointer means equal contents, and this also covers two nulls.
        if (mine.Get() == theirs.Get()) return true;
        switch (member.kind) {
            case MemberKind::DataObject:
                return AreEqualObjects(static_cast<const DynamicData*>(mine.Get()),
                                       static_cast<const DynamicData*>(theirs.Get()), ignoreUnsetInOther);
            case MemberKind::Array: {  // both arrays have the same class
                const auto* array = static_cast<const AnyArray*>(mine.Get());
                const auto* other = static_cast<const AnyArray*>(theirs.Get());
                if (array != nullptr && other != nullptr && array->_IsEqual(other, ignoreUnsetInOther)) return true;
                // A null array and an empty one count as the same. So null equals [], while ["a"]
                // equals [] only with `ignoreUnsetInOther`, and null doesn't equal ["b"] in the
                // other object.
                const bool isOtherEmpty = other == nullptr || other->_GetCount() == 0;
                return isOtherEmpty && (ignoreUnsetInOther || array == nullptr || array->_GetCount() == 0);
            }
            default:
                return AreEqualAnysInt(mine.Get(), theirs.Get(), member.flags, ignoreUnsetInOther);
        }
    } else if constexpr (IsOptional<T>) {
        // The rule has a direction: a value that is unset only in `mine` is still a difference.
        if (!theirs.IsSet()) return ignoreUnsetInOther || !mine.IsSet();
        return mine.IsSet() && mine.GetValue() == theirs.GetValue();
    } else {
        return mine == theirs;
    }
}

bool IsSameMember(const DynamicData* mine, const DynamicData* theirs, const MemberInfo& member,
                  bool ignoreUnsetInOther) {
    // T comes from `member` and is applied to both objects, so `theirs` must have the same layout
    // as `mine`.
    return WithStorage(mine, member, [&]<class T>(const T& value) {
        return IsMemberEqual(value, MemberAt<T>(theirs, member), member, ignoreUnsetInOther);
    });
}

bool HasSameBytes(const DynamicData* mine, const DynamicData* theirs, const MemberInfo& first) {
    return std::memcmp(&MemberAt<char>(mine, first), &MemberAt<char>(theirs, first), first.runBytes) == 0;
}

bool IsEqual(const DynamicData* mine, const DynamicData* theirs, const DataClass& dataClass, bool ignoreUnsetInOther) {
    for (const DataClass* part = &dataClass; part != nullptr; part = part->parent) {
        const MemberInfo* const end = part->members + part->memberCount;
        for (const MemberInfo* member = part->members; member != end; member++) {
            if (member->kind == MemberKind::String) {  // the most frequent kind, so it is checked first
                if (MemberAt<std::string>(mine, *member) != MemberAt<std::string>(theirs, *member)) return false;
            } else if (member->runMembers != 0 && HasSameBytes(mine, theirs, *member)) {
                // Jumps to the last member of the run, and the loop steps past it: a run of 3 at
                // index 2 continues at index 5. Different bytes prove nothing, because an unset
                // Optional keeps its old value. Two unset numbers that still hold 5 and 0 are
                // equal, so in that case the members are compared one by one.
                member += member->runMembers - 1;
            } else if (!IsSameMember(mine, theirs, *member, ignoreUnsetInOther)) {
                return false;
            }
        }
    }
    return true;
}

bool DerivesFrom(const DataClass& dataClass, const TypeInfo& ancestor) {
    for (const DataClass* c = &dataClass; c != nullptr; c = c->parent) {
        // Types are identified by the address of their TypeInfo. The loop starts with the class
        // itself, so a class counts as derived from itself.
        if (c->record->type == &ancestor) return true;
    }
    return false;
}

void Diff(const DynamicData* mine, const DynamicData* theirs, const DataClass& dataClass, const std::string& path,
          PropertyDiffSet& diffSet) {
    // Ancestors come first, so differences in inherited properties are added before the class's
    // own.
    if (dataClass.parent != nullptr) Diff(mine, theirs, *dataClass.parent, path, diffSet);
    for (std::uint32_t i = 0; i < dataClass.memberCount; i++) {
        const MemberInfo& member = dataClass.members[i];
        const char* name = dataClass.record->properties[i].name;
        WithStorage(mine, member, [&]<class T>(const T& value) {
            const T& other = MemberAt<T>(theirs, member);
            if constexpr (IsSlot<T>) {
                DiffAnyPropertiesInt(value.Get(), other.Get(), path, ("." + std::string(name)).c_str(), member.flags,
                                     diffSet);
            } else if (!IsMemberEqual(value, other, member, false)) {
                // With the path `disk`, a change of `size` adds `disk.size`. A value that is unset
                // in only one of the objects is a difference, too.
                diffSet.Add(path + "." + name);
            }
        });
    }
}

}  // namespace

bool IsValueOf(const Any& value, const PropertyInfo& property) {
    if (property.IsArray()) {
        const Shape shape = value._GetShape();
        // Arrays of references have the item type ManagedObject, even if the property names a specific interface.
        const TypeInfo& items =
            property.type->kind == KIND_MANAGED_OBJECT ? gArdlManagedObjectTypeInfo : *property.type;
        // The item types must be identical, so a type derived from the property's isn't enough.
        // The items themselves aren't looked at.
        return (shape == Shape::Array || shape == Shape::DataArray) && &value._GetTypeInfo() == &items;
    }
    return IsSingleValueOf(value, *property.type);
}

bool IsSingleValueOf(const Any& value, const TypeInfo& type) {
    const Shape shape = value._GetShape();
    switch (type.kind) {
        case KIND_ANY:
            return true;
        case KIND_DATA_OBJECT:
        case KIND_FAULT:
            return shape == Shape::DataObject && DerivesFrom(static_cast<const DynamicData&>(value)._GetClass(), type);
        case KIND_MANAGED_OBJECT:
            // Accepts a reference to any interface, because the type isn't compared here.
            return shape == Shape::Reference;
        default:
            // Needs the exact type: an int isn't a value for a long.
            return shape == Shape::Primitive && &value._GetTypeInfo() == &type;
    }
}

bool AreEqualObjects(const DynamicData* mine, const DynamicData* theirs, bool ignoreUnsetInOther) {
    // Null in `theirs` counts as unset. Null only in `mine` is a difference even with
    // `ignoreUnsetInOther`.
    if (theirs == nullptr) return mine == nullptr || ignoreUnsetInOther;
    if (mine == nullptr) return false;
    // The classes must match before IsEqual runs, because it reads both objects with the table of
    // `mine`.
    return typeid(*mine) == typeid(*theirs) && IsEqual(mine, theirs, mine->_GetClass(), ignoreUnsetInOther);
}

Type* DynamicData::_GetType() const { return _GetDataType(); }
// Copies just this base class, so each subclass needs its own override, which ARDEL_DATA_OBJECT
// declares.
DynamicData* DynamicData::_Clone() const { return new DynamicData(*this); }
DataObjectType* DynamicData::_GetDataType() const { return static_cast<DataObjectType*>(*_GetClass().type); }

// `other` must be an object of the same class and not null, because nothing is checked here. Use
// AreEqualObjects for other cases.
bool DynamicData::_IsEqual(const Any* other, bool ignoreUnsetInOther) const {
    return IsEqual(this, static_cast<const DynamicData*>(other), _GetClass(), ignoreUnsetInOther);
}

void DynamicData::_DiffProperties(const Any* other, const std::string& path, PropertyDiffSet& diffSet) const {
    Diff(this, static_cast<const DynamicData*>(other), _GetClass(), path, diffSet);
}

void CopyMembers(DynamicData& target, const DynamicData& source, const DataClass& dataClass) {
    for (std::uint32_t i = 0; i < dataClass.memberCount; i++) {
        const MemberInfo& member = dataClass.members[i];
        if (member.runMembers != 0) {
            // Runs contain no strings, binaries or references, so a copy of their bytes is a
            // complete copy.
            std::memcpy(&MemberAt<char>(&target, member), &MemberAt<char>(&source, member), member.runBytes);
            i += member.runMembers - 1;
            continue;
        }
        WithStorage(&source, member, [&]<class T>(const T& value) {
            if constexpr (IsSlot<T>) {
                // Clones the held value, so that a nested data object of the copy can change
                // without touching the source. Null is skipped, which relies on a target that was
                // just constructed and whose slots are still empty.
                if (const Any* held = value.Get()) MemberAt<T>(&target, member) = held->_Clone();
            } else {
                MemberAt<T>(&target, member) = value;
            }
        });
    }
}

void GetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable) {
    // The cast turns a negative index into a large number, -1 into 4294967295, so one comparison
    // refuses both ends. The caller's variable then stays as it is.
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return;
    const MemberInfo& member = dataClass.members[index];
    WithStorage(object, member, [&]<class T>(T& value) {
        if constexpr (IsSlot<T>) {
            // EnsureArray gets the member itself, so reading a null array can change the object.
            // That is why `object` isn't const.
            if (member.kind == MemberKind::Array) EnsureArray(value, member.createArray);
            *static_cast<T*>(variable) = value;
        } else if constexpr (IsOptional<T> && !std::is_same_v<T, Welmo::Optional<bool>>) {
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
            // An empty array is reported like a missing one, so IsMemberSet returns false for it.
            const bool isEmpty =
                held != nullptr && member.kind == MemberKind::Array && static_cast<AnyArray*>(held)->_GetCount() == 0;
            return isEmpty ? nullptr : held;
        } else if constexpr (IsOptional<T>) {
            return value.IsSet() ? static_cast<void*>(&value) : nullptr;  // an Optional begins with its value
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
            const PropertyInfo& property = dataClass.record->properties[index];
            // Null is accepted for any slot. A value of the wrong type throws before the
            // assignment, so the member keeps its old value.
            if (given && !IsValueOf(*given, property)) {
                Welmo::ThrowTypeMismatchException(DescribeType(property), DescribeClass(*given));
            }
            value = given;
        } else if constexpr (IsOptional<T> && !std::is_same_v<T, Welmo::Optional<bool>>) {
            value.SetValue(*static_cast<const std::remove_cvref_t<decltype(value.GetValue())>*>(variable));
        } else {
            value = *static_cast<const T*>(variable);
        }
    });
}

// For an optional number, the variable must be the whole Optional, not the bare value that
// GetMember and SetMember use. Types aren't checked here, so a value that is swapped in must
// already fit the property.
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
    // An index outside the table counts as set, which includes any index if the class declares no
    // properties.
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return true;
    return GetMemberPtr(object, dataClass, index) != nullptr;
}

void ResetMember(DynamicData* object, const DataClass& dataClass, int index) {
    if (static_cast<std::uint32_t>(index) >= dataClass.memberCount) return;
    const MemberInfo& member = dataClass.members[index];
    // A mandatory property has no unset state, so it keeps its value.
    if ((member.flags & FLAG_OPTIONAL) == 0) return;
    WithStorage(object, member, []<class T>(T& value) {
        if constexpr (IsSlot<T>) {
            T().Swap(value);  // clears the property before the old value is destroyed
        } else if constexpr (IsOptional<T>) {
            value.Unset();  // keeps the old value, which getProperty can still read
        }
    });
}

}  // namespace Ardel
