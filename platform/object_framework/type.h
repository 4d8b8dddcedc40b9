// The types that are registered in this process, as everybody who doesn't know their classes sees them.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/object_framework/type_info.h"

namespace Ardel {

/// An API version. Version objects live as long as the process.
class Version {
public:
    explicit Version(const VersionInfo& info) : _info(&info) {}
    const char* GetId() const { return _info->id; }
    /// The namespace as the wire names it ("pexa").
    const char* GetNamespace() const { return _info->wireNamespace; }
    const VersionInfo& GetInfo() const { return *_info; }

private:
    const VersionInfo* _info;
};

/// Type objects live as long as the process. Parents and the types of properties are looked up by their record when
/// first asked for, so libraries may be loaded in any order.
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
    /// Null for a type without one.
    Type* GetParent() const;
    /// True for the type itself and for what derives from it.
    bool IsA(const Type* ancestor) const;

private:
    const TypeInfo& _info;
    const TypeInfo* const _parent;
};

/// One property of a data-object type, its own or an inherited one.
struct Property {
    const PropertyInfo* info;
    const DataTypeInfo* owner;  // whose accessors reach it
    int index;                  // among the owner's own

    /// Throws a runtime fault that names the type when no library has registered it.
    Type* GetType() const;
    const char* GetName() const { return info->name; }

    /// The value in place, or the object referred to; null when the property is unset.
    void* GetPtr(const DynamicData* object) const { return owner->getPropertyPtr(object, index); }
    bool IsSet(const DynamicData* object) const { return owner->isPropertySet(object, index); }
};

class SoapLayout;

class DataObjectType : public Type {
public:
    explicit DataObjectType(const DataTypeInfo& record) : Type(*record.type, record.parent), _record(record) {}

    const DataTypeInfo& GetRecord() const { return _record; }
    /// All properties, inherited ones first.
    const std::vector<Property>& Properties() const;
    /// Null when there is none of that name.
    const Property* Find(std::string_view name) const;

    /// The value in a box, the object or the array; null when unset.
    Welmo::Ref<Any> Get(const DynamicData* object, const Property& property) const;
    /// Null resets an optional property. Raises the type-mismatch exception for a value of another type.
    void Set(DynamicData* object, const Property& property, Any* value) const;
    void Reset(DynamicData* object, const Property& property) const;

    /// New objects without a reference yet.
    DynamicData* Create() const { return _record.createInstance(); }
    Any* CreateArray() const { return _record.createArray(); }

    /// What the SOAP form needs to know of the type.
    const SoapLayout& GetSoapLayout() const;

private:
    const DataTypeInfo& _record;
    // Each is installed once and never freed.
    mutable std::atomic<const std::vector<Property>*> _properties{nullptr};
    mutable std::atomic<const SoapLayout*> _soapLayout{nullptr};
};

class EnumType : public Type {
public:
    EnumType(const EnumTypeInfo* record, const EnumFuncs* functions);

    int GetCount() const { return _count; }
    /// Throws a runtime fault for a number that is no value of the enumeration.
    const char* GetTag(int value) const;
    /// Throws a runtime fault for an unknown text.
    int GetValue(std::string_view tag) const;
    const EnumFuncs& GetFuncs() const { return _functions; }

private:
    const EnumTypeInfo& _record;
    const EnumFuncs& _functions;
    int _count = 0;
};

class ManagedObjectType;

/// A method of an interface, or the reading of one of its properties.
class ManagedMethod {
public:
    ManagedMethod(ManagedObjectType* owner, int index, const MethodInfo* method, const PropertyInfo* property);

    ManagedObjectType* GetOwner() const { return _owner; }
    const char* GetName() const { return _method != nullptr ? _method->name : _property->name; }
    const char* GetWireName() const { return _method != nullptr ? _method->wireName : _property->name; }
    /// Null when none is asked for.
    const char* GetPrivilege() const { return _method != nullptr ? _method->privilege : _property->privilege; }
    const std::vector<const PropertyInfo*>& GetParameters() const { return _parameters; }
    /// Its type is null for a method without result.
    const PropertyInfo& GetResult() const { return _method != nullptr ? _method->result : *_property; }
    int GetIndex() const { return _index; }
    bool IsTask() const { return _method != nullptr && _method->isTask != 0; }
    /// Null for the reading of a property.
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
    /// In dispatch order.
    const std::vector<ManagedMethod*>& Methods() const { return _methods; }
    const std::vector<ManagedMethod*>& Properties() const { return _properties; }
    /// Null when there is none of that name.
    ManagedMethod* GetWsdlMethod(std::string_view wireName) const;
    /// A new client stub without a reference yet.
    ManagedObject* CreateStub(MoRef* ref, StubAdapter* adapter, RequestContext* context) const {
        return _record.createStub(ref, adapter, context);
    }

private:
    const ManagedTypeInfo& _record;
    std::vector<ManagedMethod*> _methods;
    std::vector<ManagedMethod*> _properties;
};

/// A new array for items of this type.
Welmo::Ref<Any> CreateArrayOf(const Type& itemType);

/// Type objects from their records. They live for ever; the loader enters them in the registry.
DataObjectType* CreateDataObjectType(const DataTypeInfo* record);
ManagedObjectType* CreateManagedObjectType(const ManagedTypeInfo* record);

/// Made by each type library while it is loaded: takes the versions of its namespace and registers its types at once.
/// A type whose name exists already is left out, with a line in the log.
class TypeInfoLoader {
public:
    TypeInfoLoader(const ArdlVersions* versions, Type** (*createTypes)(int& count));
};

class TypeRegistry {
public:
    /// By schema name or wire name; null when there is none.
    static Type* Find(std::string_view name);
    static Type* Find(const TypeInfo& info);
    static std::vector<Type*> All();
    static Version* FindVersion(std::string_view id);
    /// The descriptors as the libraries handed them over, in order.
    static std::vector<const ArdlVersions*> Namespaces();
};

/// Resolves every reference between types; throws, naming the first type that is missing. May be called again.
void InitializeStaticTypes();

template <class T>
struct TypeInfoOf;  // any.h

template <class T>
EnumType* GetEnumType() {
    return static_cast<EnumType*>(TypeRegistry::Find(TypeInfoOf<T>::Get()));
}

template <class T>
ManagedObjectType* GetMoType() {
    return static_cast<ManagedObjectType*>(TypeRegistry::Find(T::_GetStaticTypeInfo()));
}

}  // namespace Ardel
