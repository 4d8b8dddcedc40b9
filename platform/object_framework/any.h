// Any, the base class of all values in the framework, and Primitive, which holds a plain value such as a number.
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

/// The paths of the properties in which two values differ, in the order in which they were found.
class PropertyDiffSet {
public:
    void Add(std::string path) { _paths.push_back(std::move(path)); }
    const std::vector<std::string>& GetPaths() const { return _paths; }

private:
    std::vector<std::string> _paths;
};

enum class Shape : std::uint8_t { Primitive, DataObject, Reference, Array, DataArray };

/// The base class of all values in the framework: plain values, arrays, data objects, and references to managed
/// objects. Values are reference-counted. The count of a new value is 0 until a Ref holds it.
class Any : public Welmo::Counted {
public:
    /// Returns the value as text for people and logs. Confidential properties are shown as "<secret>".
    virtual std::string ToString() const;
    /// Returns the type of the value, or of the items if the value is an array. Returns null if the type isn't
    /// registered.
    virtual Type* _GetType() const = 0;
    /// Returns an independent copy with a reference count of 0. Boolean values and references to managed objects return
    /// themselves, because they never change.
    virtual Any* _Clone() const = 0;
    /// Compares the contents of two values. `other` must have the same class as this value. If `ignoreUnsetInOther` is
    /// true, properties that are unset in `other` aren't compared.
    virtual bool _IsEqual(const Any* other, bool ignoreUnsetInOther) const = 0;
    /// Adds to `diffSet` the paths of all properties that differ. Each path begins with `path`, the path of this value.
    /// `other` must have the same class as this value.
    virtual void _DiffProperties(const Any* other, const std::string& path, PropertyDiffSet& diffSet) const;
    virtual Shape _GetShape() const = 0;
    /// Returns the TypeInfo of the value's type, or of the items' type if the value is an array. Unlike _GetType(),
    /// this works before the type is registered. All references to managed objects have the same TypeInfo.
    virtual const TypeInfo& _GetTypeInfo() const = 0;
};

/// Returns the type that this TypeInfo describes, or null if no library has registered it yet.
Type* FindType(const TypeInfo& info);

/// Finds the TypeInfo of the C++ type T. Classes have a function for this. Plain types and enumerations need a
/// specialization, which ARDEL_TYPE_INFO_OF defines.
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

/// An Any that contains a plain value, such as a number or a string. The value never changes.
template <class T>
class Primitive : public Any {
public:
    explicit Primitive(T value) : _value(std::move(value)) {}
    /// Returns a new Primitive with this value. Templates must use this function instead of the constructor, because
    /// Primitive<bool> has no public constructor.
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

/// Only two objects of this class exist, one for `true` and one for `false`. All users share them.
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

/// Casts the value to T. Returns null if the value is null. Throws TypeMismatchException if the value isn't a T.
template <class T>
T* NarrowAnyTo(Any* value) {
    if (value == nullptr) return nullptr;
    if (T* narrowed = dynamic_cast<T*>(value)) return narrowed;
    Welmo::ThrowTypeMismatchException(typeid(T), typeid(*value));
}

/// Compares two values of a property. Either may be null, and null equals an empty array. `flags` is ignored.
bool AreEqualAnysInt(const Any* mine, const Any* theirs, int flags, bool ignoreUnsetInOther);
/// Adds to `diffSet` the paths of all properties in which two values differ. The path of the values themselves is
/// `path` followed by `name`, which begins with a dot. If the values aren't data objects of the same class, they are
/// compared as a whole, and only their own path is added.
void DiffAnyPropertiesInt(const Any* mine, const Any* theirs, const std::string& path, const char* name, int flags,
                          PropertyDiffSet& diffSet);

}  // namespace Ardel
