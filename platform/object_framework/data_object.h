// Data objects: values of the API that consist of properties, like the description of a disk. Constant tables describe
// the members of each class. The functions in this file use these tables to copy, compare, read and change any data
// object.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/object_framework/array.h"

namespace Ardel {

class DataObjectType;

/// How a property is stored in its object. All kinds from `Any` on are references to another value. An optional boolean
/// takes a single byte. The other `Optional...` kinds store the value, then a flag that says whether it is set.
enum class MemberKind : std::uint8_t {
    String,
    OptionalString,
    Bool,
    OptionalBool,
    Int,
    OptionalInt,
    Long,
    OptionalLong,
    Float,
    OptionalFloat,
    DateTime,
    OptionalDateTime,
    Binary,
    OptionalBinary,
    Enum,
    Any,
    DataObject,
    Reference,
    Array,
};

/// Describes how a data object stores one of its properties.
struct MemberInfo {
    std::uint16_t offset;
    MemberKind kind;
    std::uint8_t flags;  // the property's flags without FLAG_SECRET
    // If several plain values are next to each other in memory, the MemberInfo of the first one contains their number
    // and their total size in bytes. Such values can be copied as one block of memory. If their bytes are equal, the
    // values are equal, too. Both fields are 0 for all other members.
    std::uint16_t runMembers;
    std::uint16_t runBytes;
    Ardel::Any* (*createArray)();
};

/// Returns the size of a value of this kind, or 0 if such values can't be copied and compared as blocks of memory.
constexpr std::size_t GetPlainSize(MemberKind kind) {
    using Welmo::Optional;
    using Welmo::System::DateTime;
    switch (kind) {
        case MemberKind::Bool:
        case MemberKind::OptionalBool:
            return sizeof(bool);
        case MemberKind::Int:
        case MemberKind::Enum:
            return sizeof(int);
        case MemberKind::OptionalInt:
            return sizeof(Optional<int>);
        case MemberKind::Long:
            return sizeof(long);
        case MemberKind::OptionalLong:
            return sizeof(Optional<long>);
        case MemberKind::DateTime:
            return sizeof(DateTime);
        case MemberKind::OptionalDateTime:
            return sizeof(Optional<DateTime>);
        default:  // includes floats, because NaN doesn't equal itself
            return 0;
    }
}

/// Sets `runMembers` and `runBytes` in the member table of a class, and returns the table.
template <std::size_t count>
consteval std::array<MemberInfo, count> MakeMembers(std::array<MemberInfo, count> members) {
    for (std::size_t first = 0; first < count;) {
        std::size_t end = first;
        while (end < count && GetPlainSize(members[end].kind) != 0) end++;
        if (end - first > 1) {
            const MemberInfo& last = members[end - 1];
            members[first].runMembers = end - first;
            members[first].runBytes = last.offset + GetPlainSize(last.kind) - members[first].offset;
        }
        first = end + 1;
    }
    return members;
}

/// Describes a class of data objects or faults. Each of these classes has its description in the static member
/// `sClass`.
struct DataClass {
    const DataTypeInfo* record;
    const DataClass* parent;  // null for DynamicData
    const MemberInfo* members;
    std::uint32_t memberCount;
    Type** type;  // points to the registered type, or to null before the registration
};

/// The base class of all data objects. Several threads may read an object at the same time. While a thread changes an
/// object, no other thread may use it.
class DynamicData : public Any {
public:
    DynamicData() = default;
    DynamicData(const DynamicData&) = default;
    DynamicData& operator=(const DynamicData&) = delete;

    Type* _GetType() const final;
    DynamicData* _Clone() const override;
    bool _IsEqual(const Any* other, bool ignoreUnsetInOther) const override;
    void _DiffProperties(const Any* other, const std::string& path, PropertyDiffSet& diffSet) const override;
    Shape _GetShape() const final { return Shape::DataObject; }
    const TypeInfo& _GetTypeInfo() const final { return *_GetClass().record->type; }
    static const TypeInfo& _GetStaticTypeInfo() { return gArdlDynamicDataTypeInfo; }

    /// Returns null if the class's library hasn't been registered yet.
    DataObjectType* _GetDataType() const;
    virtual const DataClass& _GetClass() const { return sClass; }
    static const DataClass sClass;
};

/// Returns the registered type of the class T, or null if its library hasn't been registered yet.
template <class T>
DataObjectType* GetDoType() {
    return static_cast<DataObjectType*>(*T::sClass.type);
}

/// Compares two objects, either of which may be null. Objects of different classes are never equal.
bool AreEqualObjects(const DynamicData* mine, const DynamicData* theirs, bool ignoreUnsetInOther);

/// Returns true if the value has the type of this property, parameter or result.
bool IsValueOf(const Any& value, const PropertyInfo& property);
/// Returns true if the value has this type, or a type derived from it. Use this for the items of an array, and for
/// values that aren't arrays.
bool IsSingleValueOf(const Any& value, const TypeInfo& type);

/// Copies the members that the class itself declares. The copy constructor of the parent class copies the inherited
/// ones.
void CopyMembers(DynamicData& target, const DynamicData& source, const DataClass& dataClass);

/// These six functions read, change, check or reset a property of any data object. `index` is the position of the
/// property among those that the class itself declares. `variable` points to the caller's variable for the value.
void GetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable);
void* GetMemberPtr(const DynamicData* object, const DataClass& dataClass, int index);
void SetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable);
void SwapMember(DynamicData* object, const DataClass& dataClass, int index, void* variable);
bool IsMemberSet(const DynamicData* object, const DataClass& dataClass, int index);
void ResetMember(DynamicData* object, const DataClass& dataClass, int index);

/// Functions that create objects of the class T and access their properties. The DataTypeInfo of T contains pointers to
/// them.
template <class T>
struct Accessors {
    static void Get(DynamicData* object, int index, void* variable) { GetMember(object, T::sClass, index, variable); }
    static void* GetPtr(const DynamicData* object, int index) { return GetMemberPtr(object, T::sClass, index); }
    static void Set(DynamicData* object, int index, void* variable) { SetMember(object, T::sClass, index, variable); }
    static void Swap(DynamicData* object, int index, void* variable) { SwapMember(object, T::sClass, index, variable); }
    static bool IsSet(const DynamicData* object, int index) { return IsMemberSet(object, T::sClass, index); }
    static void Reset(DynamicData* object, int index) { ResetMember(object, T::sClass, index); }
    static DynamicData* Create() { return new T; }
    static Any* CreateArray() { return new DataArray<T>; }
};

/// Creates the DataTypeInfo of the class T. If the class has no properties of its own, the DataTypeInfo contains no
/// functions to read or change them. If none of its properties is optional, it contains no function to reset them.
template <class T>
constexpr DataTypeInfo MakeDataTypeInfo(const TypeInfo& type, const TypeInfo& parent, const PropertyInfo* properties,
                                        bool hasProperties, bool hasOptional) {
    using A = Accessors<T>;
    return {&type,
            &parent,
            properties,
            hasProperties ? &A::Get : nullptr,
            hasProperties ? &A::GetPtr : nullptr,
            hasProperties ? &A::Set : nullptr,
            hasProperties ? &A::Swap : nullptr,
            &A::IsSet,
            hasOptional ? &A::Reset : nullptr,
            &A::Create,
            &A::CreateArray,
            nullptr};
}

}  // namespace Ardel

/// Declares the functions that every class of data objects needs. Use it after the members of the class.
#define ARDEL_DATA_OBJECT(Class)                        \
    Class();                                            \
    Class(const Class& other);                          \
    Class& operator=(const Class&) = delete;            \
    ~Class() override;                                  \
    Class* _Clone() const override;                     \
    const Ardel::DataClass& _GetClass() const override; \
    static const Ardel::TypeInfo& _GetStaticTypeInfo(); \
    static const Ardel::DataClass sClass;

/// Defines the functions that ARDEL_DATA_OBJECT declares. The same source file must define the class's `sClass`.
#define ARDEL_DEFINE_DATA_OBJECT(Class, Base, record)                                            \
    Class::Class() = default;                                                                    \
    Class::Class(const Class& other) : Base(other) { Ardel::CopyMembers(*this, other, sClass); } \
    Class::~Class() = default;                                                                   \
    Class* Class::_Clone() const { return new Class(*this); }                                    \
    const Ardel::DataClass& Class::_GetClass() const { return sClass; }                          \
    const Ardel::TypeInfo& Class::_GetStaticTypeInfo() { return record; }
