// Information about all types that are registered in this process. Code that doesn't know a type at compile time can
// use it to create, read and change values of the type.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/object_framework/type_info.h"

namespace Ardel {

/// A version of the API. Version objects are never deleted.
class Version {
public:
    explicit Version(const VersionInfo& info) : _info(&info) {}
    const char* GetId() const { return _info->id; }
    /// Returns the version's namespace as it appears in messages, for example "pexa".
    const char* GetNamespace() const { return _info->wireNamespace; }
    const VersionInfo& GetInfo() const { return *_info; }

private:
    const VersionInfo* _info;
};

/// A type that is registered in this process. Type objects are never deleted. A type finds its parent and the types of
/// its properties when they are first needed, so libraries may be loaded in any order.
class Type {
public:
    explicit Type(const TypeInfo& info, const TypeInfo* parent = nullptr) : _info(info), _parent(parent) {}
    virtual ~Type() = default;
    Type(const Type&) = delete;
    Type& operator=(const Type&) = delete;

    const char* GetName() const { return _info.name; }
    const char* GetWireName() const { return _info.wireName; }
    const char* GetVersion() const { return _info.version; }
    TypeKind GetKind() const { return _info.kind; }
    const TypeInfo& GetInfo() const { return _info; }
    /// Returns null if the type has no parent. Throws a RuntimeFault if the parent isn't registered.
    Type* GetParent() const;
    /// Returns true if this type is `ancestor` or derives from it.
    bool IsA(const Type* ancestor) const;

private:
    const TypeInfo& _info;
    const TypeInfo* const _parent;
};

/// A property of a data object type. The type may have inherited it.
struct Property {
    const PropertyInfo* info;
    const DataTypeInfo* owner;  // the type that declares the property
    int index;                  // position among the properties that `owner` declares

    /// Throws a RuntimeFault if the property's type isn't registered. The fault names the type.
    Type* GetType() const;
    const char* GetName() const { return info->name; }

    /// Returns a pointer to the property's value, or null if the property is unset or an empty array. For a plain
    /// value, this is a pointer into the data object. For any other value, it points to the Any that the data object
    /// refers to.
    void* GetPtr(const DynamicData* object) const { return owner->getPropertyPtr(object, index); }
    bool IsSet(const DynamicData* object) const { return owner->isPropertySet(object, index); }
};

class SoapLayout;

class DataObjectType : public Type {
public:
    explicit DataObjectType(const DataTypeInfo& record) : Type(*record.type, record.parent), _record(record) {}

    const DataTypeInfo& GetRecord() const { return _record; }
    /// Returns all properties, inherited ones first.
    const std::vector<Property>& Properties() const;
    /// Returns null if the type has no property with this name.
    const Property* Find(std::string_view name) const;

    /// Returns the value of a property, or null if it is unset. A plain value is returned as a new Primitive.
    Welmo::Ref<Any> Get(const DynamicData* object, const Property& property) const;
    /// Changes a property. If `value` is null and the property is optional, it becomes unset. Throws
    /// TypeMismatchException if the value has the wrong type.
    void Set(DynamicData* object, const Property& property, Any* value) const;
    void Reset(DynamicData* object, const Property& property) const;

    /// Returns a new object with a reference count of 0.
    DynamicData* Create() const { return _record.createInstance(); }
    /// Returns a new array for objects of this type, with a reference count of 0.
    Any* CreateArray() const { return _record.createArray(); }

    /// Returns the information that is needed to write objects of this type as SOAP text and to read them.
    const SoapLayout& GetSoapLayout() const;

private:
    const DataTypeInfo& _record;
    // Both are created when they are first needed, and never deleted.
    mutable std::atomic<const std::vector<Property>*> _properties{nullptr};
    mutable std::atomic<const SoapLayout*> _soapLayout{nullptr};
};

class EnumType : public Type {
public:
    EnumType(const EnumTypeInfo* record, const EnumFuncs* functions);

    int GetCount() const { return _count; }
    /// Returns the name of an enumeration value. Throws a RuntimeFault if the enumeration has no such value.
    const char* GetTag(int value) const;
    /// Returns the enumeration value with this name. Throws a RuntimeFault if there is none.
    int GetValue(std::string_view tag) const;
    const EnumFuncs& GetFuncs() const { return _functions; }

private:
    const EnumTypeInfo& _record;
    const EnumFuncs& _functions;
    int _count = 0;
};

class ManagedObjectType;

/// A method of an interface, or the getter of one of its properties.
class ManagedMethod {
public:
    ManagedMethod(ManagedObjectType* owner, int index, const MethodInfo* method, const PropertyInfo* property);

    ManagedObjectType* GetOwner() const { return _owner; }
    const char* GetName() const { return _method != nullptr ? _method->name : _property->name; }
    const char* GetWireName() const { return _method != nullptr ? _method->wireName : _property->name; }
    /// Returns the required privileges, or null if none are required.
    const char* GetPrivilege() const { return _method != nullptr ? _method->privilege : _property->privilege; }
    const std::vector<const PropertyInfo*>& GetParameters() const { return _parameters; }
    /// Returns the description of the result. Its type is null if the method returns nothing.
    const PropertyInfo& GetResult() const { return _method != nullptr ? _method->result : *_property; }
    int GetIndex() const { return _index; }
    bool IsTask() const { return _method != nullptr && _method->isTask != 0; }
    /// Returns null if this is the getter of a property.
    const MethodInfo* GetInfo() const { return _method; }

private:
    ManagedObjectType* const _owner;
    const int _index;
    const MethodInfo* const _method;
    const PropertyInfo* const _property;
    std::vector<const PropertyInfo*> _parameters;
};

class ManagedObjectType : public Type {
public:
    explicit ManagedObjectType(const ManagedTypeInfo& record);

    const ManagedTypeInfo& GetRecord() const { return _record; }
    /// Returns all methods, sorted by GetIndex().
    const std::vector<ManagedMethod*>& Methods() const { return _methods; }
    const std::vector<ManagedMethod*>& Properties() const { return _properties; }
    /// Finds a method or property by its name in messages. Returns null if there is none.
    ManagedMethod* GetWsdlMethod(std::string_view wireName) const;
    /// Returns a new client stub with a reference count of 0.
    ManagedObject* CreateStub(MoRef* ref, StubAdapter* adapter, RequestContext* context) const {
        return _record.createStub(ref, adapter, context);
    }

private:
    const ManagedTypeInfo& _record;
    std::vector<ManagedMethod*> _methods;
    std::vector<ManagedMethod*> _properties;
};

/// Returns an empty array for items of this type.
Welmo::Ref<Any> CreateArrayOf(const Type& itemType);

/// Creates a type object from its registration record. The type is never deleted. TypeInfoLoader registers it.
DataObjectType* CreateDataObjectType(const DataTypeInfo* record);
/// Creates the type object of an interface from its registration record. The type is never deleted. TypeInfoLoader
/// registers it.
ManagedObjectType* CreateManagedObjectType(const ManagedTypeInfo* record);

/// Registers the versions and types of a library. Each type library creates one TypeInfoLoader for each of its
/// namespaces while it is being loaded. If a type with the same name already exists, the new type is ignored, and an
/// error is logged.
class TypeInfoLoader {
public:
    TypeInfoLoader(const ArdlVersions* versions, Type** (*createTypes)(int& count));
};

class TypeRegistry {
public:
    /// Finds a type by its name in the schema or in messages. Returns null if there is none.
    static Type* Find(std::string_view name);
    static Type* Find(const TypeInfo& info);
    static std::vector<Type*> All();
    static Version* FindVersion(std::string_view id);
    /// Returns the version tables of all loaded libraries, in the order of their registration.
    static std::vector<const ArdlVersions*> Namespaces();
};

/// Checks that all types that other types refer to are registered. Throws a RuntimeFault that names the first missing
/// type. May be called more than once.
void InitializeStaticTypes();

template <class T>
struct TypeInfoOf;  // defined in any.h

template <class T>
EnumType* GetEnumType() {
    return static_cast<EnumType*>(TypeRegistry::Find(TypeInfoOf<T>::Get()));
}

template <class T>
ManagedObjectType* GetMoType() {
    return static_cast<ManagedObjectType*>(TypeRegistry::Find(T::_GetStaticTypeInfo()));
}

}  // namespace Ardel
