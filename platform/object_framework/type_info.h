// Records that describe a library's types. The framework doesn't copy them, so they must stay valid until the process
// ends. A list of pointers ends with a null pointer, and a list of records with a record that contains only zeros.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/runtime/object.h"

namespace Ardel {

class Any;
class DynamicData;
class EnumType;
class ManagedMethod;
class ManagedObject;
class MoRef;
class RequestContext;
class StubAdapter;
class Type;
class Version;

enum TypeKind : std::uint32_t {
    KIND_ANY = 1,
    KIND_BOOL = 2,
    KIND_INT = 3,
    KIND_LONG = 4,
    KIND_FLOAT = 5,
    KIND_STRING = 6,
    KIND_DATETIME = 7,
    KIND_BINARY = 8,
    KIND_ENUM = 15,
    KIND_DATA_OBJECT = 16,
    KIND_FAULT = 17,
    KIND_MANAGED_OBJECT = 18,
};

/// Describes a type. The type's library exports this record as a global variable.
struct TypeInfo {
    TypeKind kind;
    std::uint32_t reserved;
    const char* name;      // for example "kor.pexa.host.ConfigInfoEx"
    const char* wireName;  // for example "PexaHostConfigInfoEx"
    const char* version;   // the API version that introduced the type
};

enum PropertyFlags : std::uint32_t {
    FLAG_ARRAY = 1,
    FLAG_OPTIONAL = 2,
    FLAG_INTERFACE_PROPERTY = 4,
    FLAG_SECRET = 512,
};

/// Describes a property, a parameter, or the result of a method. If a method returns nothing, the type of its result is
/// null.
struct PropertyInfo {
    const TypeInfo* type;
    std::uint32_t flags;
    std::uint32_t reserved;
    const char* name;
    const char* privilege;
    const char* version;

    bool IsArray() const { return (flags & FLAG_ARRAY) != 0; }
    bool IsOptional() const { return (flags & FLAG_OPTIONAL) != 0; }
    bool IsSecret() const { return (flags & FLAG_SECRET) != 0; }
};

/// Describes a class of data objects. The functions that access a property take the object, and the property's position
/// among those that the class itself declares. `getProperty`, `setProperty` and `swapProperty` also take a pointer to
/// the caller's variable for the value.
struct DataTypeInfo {
    const TypeInfo* type;
    const TypeInfo* parent;
    const PropertyInfo* properties;
    void (*getProperty)(DynamicData*, int, void*);
    void* (*getPropertyPtr)(const DynamicData*, int);
    void (*setProperty)(DynamicData*, int, void*);
    void (*swapProperty)(DynamicData*, int, void*);
    bool (*isPropertySet)(const DynamicData*, int);
    void (*resetProperty)(DynamicData*, int);
    DynamicData* (*createInstance)();
    Any* (*createArray)();
    void* reserved;
};

struct EnumTypeInfo {
    const TypeInfo* type;
    const char* const* values;
};

/// Functions that convert values and arrays of an enumeration, for code that doesn't know the enumeration at compile
/// time.
struct EnumFuncs {
    int (*getValue)(const Any* box);
    Any* (*box)(int value);
    void (*toTexts)(const Any* values, const EnumType* type, Welmo::Ref<Any>& texts);
    Any* (*fromTexts)(const Any* texts, const EnumType* type);
    Any* (*createArray)();
};

struct EnumClass {
    const EnumTypeInfo* record;
    const EnumFuncs* functions;
};

struct MethodInfo {
    const char* name;
    const char* wireName;
    const char* privilege;
    void* reserved;
    PropertyInfo result;
    const PropertyInfo* parameters;
    const TypeInfo* const* faults;
    const char* version;
    std::uint64_t reserved2;
    std::uint8_t reserved3;
    std::uint8_t isTask;
    std::uint8_t mark;
    std::uint8_t reserved4[5];
};

using ArgumentList = std::vector<Welmo::Ref<Any>>;

struct ManagedTypeInfo {
    const TypeInfo* type;
    const TypeInfo* parent;
    const PropertyInfo* properties;
    const MethodInfo* methods;
    int (*findProperty)(const char* name, int length);
    void (*invokeMethod)(ManagedObject*, int index, const ArgumentList& arguments, Welmo::Ref<Any>& result);
    ManagedObject* (*createStub)(MoRef*, StubAdapter*, RequestContext*);
    ManagedMethod** methodObjects;  // filled by the framework with the methods, then the properties; ends with null
};

enum VersionKind : std::uint32_t {
    VERSION_RELEASE = 0,
    VERSION_FEATURE = 2,
    VERSION_DEVELOPMENT = 3,
    VERSION_DISABLED = 4,
};

struct VersionInfo {
    const char* id;
    const char* wireNamespace;
    const char* text;
    const char* release;
    const char* taskType;
    const char* secondNamespace;
    VersionKind kind;
    std::uint32_t reserved;
};

struct VersionInclusion {
    const char* version;
    const char* included;
};

struct ProductInfo {
    const char* label;
    std::uint64_t releaseCount;
    const char* const* releases;
};

/// The API versions of a namespace. The framework fills the variables to which `namespaceId`, `officialVersions`,
/// `internalVersions` and `rcVersion` point.
struct ArdlVersions {
    const char* name;
    std::int32_t* namespaceId;
    const char* const* parents;
    const ProductInfo* product;
    const VersionInfo* versions;
    const VersionInclusion* inclusions;
    Version** officialVersions;
    Version** internalVersions;
    Version** rcVersion;
    std::uint32_t versionCount;
    std::uint32_t slotCount;
    std::uint32_t inclusionCount;
    std::uint32_t parentCount;
    std::uint32_t reserved[3];
    std::int32_t reserved2;
};

static_assert(sizeof(TypeInfo) == 32 && sizeof(PropertyInfo) == 40 && sizeof(DataTypeInfo) == 96);
static_assert(sizeof(EnumTypeInfo) == 16 && sizeof(ManagedTypeInfo) == 64 && sizeof(MethodInfo) == 112);
static_assert(sizeof(VersionInfo) == 56 && sizeof(ArdlVersions) == 104);

extern const TypeInfo gAnyTypeInfo;
extern const TypeInfo gBoolTypeInfo;
extern const TypeInfo gIntTypeInfo;
extern const TypeInfo gLongTypeInfo;
extern const TypeInfo gFloatTypeInfo;
extern const TypeInfo gStringTypeInfo;
extern const TypeInfo gDateTimeTypeInfo;
extern const TypeInfo gBinaryTypeInfo;
extern const TypeInfo gArdlManagedObjectTypeInfo;

}  // namespace Ardel

extern const Ardel::TypeInfo gArdlDynamicDataTypeInfo;
