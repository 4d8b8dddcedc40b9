// Data objects: typed records of the API. A class is described by constant tables, and the code here walks them to
// copy, compare, diff, read and write any of them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/object_framework/array.h"

namespace Ardel {

class DataObjectType;

/// How a property is stored. An optional boolean is one byte, the other optional plain values carry a flag behind them;
/// from Any on, the member is a counted reference.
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

struct MemberInfo {
    std::uint16_t offset;
    MemberKind kind;
    std::uint8_t flags;  // the property's flags without the secret one
    // Where plain values lie side by side, the first tells how many they are and how many bytes they take: equal bytes
    // are equal values, and copied bytes are copied values. 0 in every other member.
    std::uint16_t runMembers;
    std::uint16_t runBytes;
    Ardel::Any* (*createArray)();
};

/// The size of a value that its bytes copy and compare; 0 for any other kind.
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
        default:  // a float may differ from itself
            return 0;
    }
}

/// A class's table of members, with the runs of plain values found.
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

/// One for each class of data objects and faults.
struct DataClass {
    const DataTypeInfo* record;
    const DataClass* parent;  // null for DynamicData
    const MemberInfo* members;
    std::uint32_t memberCount;
    Type** type;  // where the library's registration keeps the type object
};

/// The base of all data objects. Objects of one class may be read by several threads at once; who changes one has it
/// alone.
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

    /// Null until the class's library has been registered.
    DataObjectType* _GetDataType() const;
    virtual const DataClass& _GetClass() const { return sClass; }
    static const DataClass sClass;
};

/// The registered type of a class; null until its library has been registered.
template <class T>
DataObjectType* GetDoType() {
    return static_cast<DataObjectType*>(*T::sClass.type);
}

/// Compares two objects, either of which may be null; objects of different classes differ.
bool AreEqualObjects(const DynamicData* mine, const DynamicData* theirs, bool ignoreUnsetInOther);

/// Whether the property, parameter or result takes the value.
bool IsValueOf(const Any& value, const PropertyInfo& property);
/// The same for one that is no array, and for an array's item.
bool IsSingleValueOf(const Any& value, const TypeInfo& type);

/// Copies the members that the table names; those of the parent are copied by the parent's constructor.
void CopyMembers(DynamicData& target, const DynamicData& source, const DataClass& dataClass);

void GetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable);
void* GetMemberPtr(const DynamicData* object, const DataClass& dataClass, int index);
void SetMember(DynamicData* object, const DataClass& dataClass, int index, void* variable);
void SwapMember(DynamicData* object, const DataClass& dataClass, int index, void* variable);
bool IsMemberSet(const DynamicData* object, const DataClass& dataClass, int index);
void ResetMember(DynamicData* object, const DataClass& dataClass, int index);

/// The functions of one class's registration record.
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

/// A class without properties of its own leaves the accessors out, one without optional ones the reset.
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

/// Declares what every class of data objects has. Its members stand before it.
#define ARDEL_DATA_OBJECT(Class)                        \
    Class();                                            \
    Class(const Class& other);                          \
    Class& operator=(const Class&) = delete;            \
    ~Class() override;                                  \
    Class* _Clone() const override;                     \
    const Ardel::DataClass& _GetClass() const override; \
    static const Ardel::TypeInfo& _GetStaticTypeInfo(); \
    static const Ardel::DataClass sClass;

/// Defines it. The class's sClass stands beside it in the same file.
#define ARDEL_DEFINE_DATA_OBJECT(Class, Base, record)                                            \
    Class::Class() = default;                                                                    \
    Class::Class(const Class& other) : Base(other) { Ardel::CopyMembers(*this, other, sClass); } \
    Class::~Class() = default;                                                                   \
    Class* Class::_Clone() const { return new Class(*this); }                                    \
    const Ardel::DataClass& Class::_GetClass() const { return sClass; }                          \
    const Ardel::TypeInfo& Class::_GetStaticTypeInfo() { return record; }
