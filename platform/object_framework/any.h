// The root of all framework values, and the boxes of plain ones.
#pragma once

#include <string>
#include <typeinfo>
#include <vector>

#include "platform/object_framework/type_info.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/object.h"
#include "platform/runtime/optional.h"

namespace Ardel {

class EnumType;
class Type;

using Binary = std::vector<unsigned char>;

/// The paths of the properties that differ, in the order in which they were found.
class PropertyDiffSet {
public:
    void Add(std::string path) { _paths.push_back(std::move(path)); }
    const std::vector<std::string>& GetPaths() const { return _paths; }

private:
    std::vector<std::string> _paths;
};

enum class Shape : std::uint8_t { Primitive, DataObject, Reference, Array, DataArray };

/// A counted value. It starts without a reference: the first holder takes one.
class Any : public Welmo::Counted {
public:
    /// One line for people and the log. What is secret shows as "<secret>".
    virtual std::string ToString() const;
    /// The registered type of the value; of an array, the type of its items.
    virtual Type* _GetType() const = 0;
    /// A new, independent value of the same class, without a reference yet. A reference to a managed object, which
    /// never changes, is its own clone.
    virtual Any* _Clone() const = 0;
    /// With ignoreUnsetInOther, a property that is unset in the other value counts as equal.
    /// The other value is of the same class.
    virtual bool _IsEqual(const Any* other, bool ignoreUnsetInOther) const = 0;
    /// Adds the path of every property that differs. The other value is of the same class.
    virtual void _DiffProperties(const Any* other, const std::string& path, PropertyDiffSet& diffSet) const;
    virtual Shape _GetShape() const = 0;
    /// The record of _GetType(), known also before the types are registered.
    virtual const TypeInfo& _GetTypeInfo() const = 0;
};

/// The type object of a record: null before its library has registered it.
Type* FindType(const TypeInfo& info);

/// The record of a C++ type: each plain type here, each enumeration and class beside its declaration.
template <class T>
struct TypeInfoOf {
    static const TypeInfo& Get() { return T::_GetStaticTypeInfo(); }
};
#define ARDEL_TYPE_INFO_OF(CppType, record)               \
    template <>                                           \
    struct TypeInfoOf<CppType> {                          \
        static const TypeInfo& Get() { return (record); } \
    }
ARDEL_TYPE_INFO_OF(bool, gBoolTypeInfo);
ARDEL_TYPE_INFO_OF(int, gIntTypeInfo);
ARDEL_TYPE_INFO_OF(long, gLongTypeInfo);
ARDEL_TYPE_INFO_OF(float, gFloatTypeInfo);
ARDEL_TYPE_INFO_OF(std::string, gStringTypeInfo);
ARDEL_TYPE_INFO_OF(Welmo::System::DateTime, gDateTimeTypeInfo);
ARDEL_TYPE_INFO_OF(Binary, gBinaryTypeInfo);

/// A plain value in a box that never changes.
template <class T>
class Primitive : public Any {
public:
    explicit Primitive(T value) : _value(std::move(value)) {}
    /// A box that holds the value, whatever its type.
    static Primitive* Get(T value) { return new Primitive(std::move(value)); }

    const T& GetValue() const { return _value; }

    Type* _GetType() const override { return FindType(TypeInfoOf<T>::Get()); }
    Primitive* _Clone() const override { return new Primitive(_value); }
    bool _IsEqual(const Any* other, bool) const override {
        return _value == static_cast<const Primitive*>(other)->_value;
    }
    Shape _GetShape() const override { return Shape::Primitive; }
    const TypeInfo& _GetTypeInfo() const override { return TypeInfoOf<T>::Get(); }

private:
    const T _value;
};

/// There are two boxed booleans, shared by all.
template <>
class Primitive<bool> : public Any {
public:
    struct Factory {
        static Primitive* const sTrue;
        static Primitive* const sFalse;
    };
    static Primitive* Get(bool value) { return value ? Factory::sTrue : Factory::sFalse; }

    bool GetValue() const { return _value; }

    Type* _GetType() const override { return FindType(gBoolTypeInfo); }
    Primitive* _Clone() const override { return Get(_value); }
    bool _IsEqual(const Any* other, bool) const override {
        return _value == static_cast<const Primitive*>(other)->_value;
    }
    Shape _GetShape() const override { return Shape::Primitive; }
    const TypeInfo& _GetTypeInfo() const override { return gBoolTypeInfo; }

private:
    explicit Primitive(bool value) : _value(value) {}
    const bool _value;
};

/// The value as a T. Null stays null; a value of another class raises the type-mismatch exception.
template <class T>
T* NarrowAnyTo(Any* value) {
    if (value == nullptr) return nullptr;
    if (T* narrowed = dynamic_cast<T*>(value)) return narrowed;
    Welmo::ThrowTypeMismatchException(typeid(T), typeid(*value));
}

/// Compares two values of a property, either of which may be null; an empty array counts as none. Flags are those of
/// the property's record without the secret one.
bool AreEqualAnysInt(const Any* mine, const Any* theirs, int flags, bool ignoreUnsetInOther);
/// Adds the paths of what differs below path + name, or that path itself. The name begins with a dot.
void DiffAnyPropertiesInt(const Any* mine, const Any* theirs, const std::string& path, const char* name, int flags,
                          PropertyDiffSet& diffSet);

}  // namespace Ardel
