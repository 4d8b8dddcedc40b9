/*
 * Keeps the process-wide registry of types and versions, and reads and changes data objects
 * through their type records. A TypeInfoLoader passes a library's tables to the Registry, which
 * indexes each type by its names and by the address of its TypeInfo. Type objects store only
 * pointers to parents and property types and look them up when asked, so a library may be
 * registered before those it depends on. InitializeStaticTypes() does all these lookups at once,
 * so it belongs after the last library has been loaded.
 */
#include "platform/object_framework/type.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "platform/object_framework/any.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/fault.h"
#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/text.h"
#include "platform/runtime/log.h"

namespace Ardel {

namespace {

// Plain types use the same name in the schema and in messages. The function is constexpr so that
// the constinit objects below can use it.
constexpr TypeInfo Plain(TypeKind kind, const char* name) { return {kind, 0, name, name, "ardl.version.version0"}; }

}  // namespace

// These objects are filled in before any static constructor runs, so libraries can use them while
// they are being loaded. The registry uses their addresses as keys.
constinit const TypeInfo gAnyTypeInfo = Plain(KIND_ANY, "anyType");
constinit const TypeInfo gBoolTypeInfo = Plain(KIND_BOOL, "boolean");
constinit const TypeInfo gIntTypeInfo = Plain(KIND_INT, "int");
constinit const TypeInfo gLongTypeInfo = Plain(KIND_LONG, "long");
constinit const TypeInfo gFloatTypeInfo = Plain(KIND_FLOAT, "float");
constinit const TypeInfo gStringTypeInfo = Plain(KIND_STRING, "string");
constinit const TypeInfo gDateTimeTypeInfo = Plain(KIND_DATETIME, "dateTime");
constinit const TypeInfo gBinaryTypeInfo = Plain(KIND_BINARY, "base64Binary");
constinit const TypeInfo gArdlManagedObjectTypeInfo = {KIND_MANAGED_OBJECT, 0, "ardl.ManagedObject", "ManagedObject",
                                                       "ardl.version.version0"};

}  // namespace Ardel

constinit const Ardel::TypeInfo gArdlDynamicDataTypeInfo = {Ardel::KIND_DATA_OBJECT, 0, "ardl.DynamicData",
                                                            "DynamicData", "ardl.version.version0"};

namespace Ardel {

namespace {

// Lists of properties and methods end with an entry whose type or name is null. An empty list
// therefore still needs this one entry.
const PropertyInfo kNoProperties[1] = {};
const MethodInfo kNoMethods[1] = {};
// The ManagedObjectType constructor stores its method objects in such an array. Nothing is written
// to this one, because the record has no methods or properties.
ManagedMethod* sNoMethodObjects[1];

// The property list is empty, so no Property ever has this record as its owner and nothing
// accesses it by a property index.
const DataTypeInfo kDynamicDataRecord = {&gArdlDynamicDataTypeInfo,
                                         nullptr,
                                         kNoProperties,
                                         nullptr,
                                         nullptr,
                                         nullptr,
                                         nullptr,
                                         &Accessors<DynamicData>::IsSet,
                                         nullptr,
                                         &Accessors<DynamicData>::Create,
                                         &Accessors<DynamicData>::CreateArray,
                                         nullptr};
const ManagedTypeInfo kManagedObjectRecord = {
    &gArdlManagedObjectTypeInfo, nullptr, kNoProperties, kNoMethods, nullptr, nullptr, nullptr, sNoMethodObjects};

// Null until the Registry is created. DynamicData::sClass therefore holds the address of this
// variable and not its value.
Type* sDynamicDataType = nullptr;

/// All registered types and versions. Libraries may register types at any time, so all functions use a lock.
class Registry {
public:
    // The registry is created on first use, because libraries register types from static
    // constructors whose order isn't fixed. It is never deleted, so lookups still work while the
    // process shuts down.
    static Registry& Instance() {
        static Registry* const registry = new Registry;
        return *registry;
    }

    Type* Find(std::string_view name) const {
        std::shared_lock guard(_lock);
        const auto found = _byName.find(name);
        return found != _byName.end() ? found->second : nullptr;
    }

    Type* Find(const TypeInfo& info) const {
        std::shared_lock guard(_lock);
        // Compares addresses and not contents. A copy of a registered TypeInfo isn't found.
        const auto found = _byInfo.find(&info);
        return found != _byInfo.end() ? found->second : nullptr;
    }

    std::vector<Type*> All() const {
        std::shared_lock guard(_lock);
        // Returns a copy, so the caller can go through the list without the lock and call Find()
        // meanwhile.
        return _types;
    }

    Version* FindVersion(std::string_view id) const {
        std::shared_lock guard(_lock);
        const auto found = _versions.find(id);
        return found != _versions.end() ? found->second : nullptr;
    }

    std::vector<const ArdlVersions*> Namespaces() const {
        std::shared_lock guard(_lock);
        return _namespaces;
    }

    void AddNamespace(const ArdlVersions& versions) {
        std::unique_lock guard(_lock);
        // Several libraries can register tables for the same namespace name.
        const bool isNew = std::none_of(_namespaces.begin(), _namespaces.end(), [&](const ArdlVersions* known) {
            return std::string_view(known->name) == versions.name;
        });
        // The number is the position that the table gets in the list, so it must be taken before
        // push_back(). The third table gets 2 if its name is new. An id that is already set is
        // kept if the name is known.
        if (isNew || *versions.namespaceId < 0) *versions.namespaceId = static_cast<std::int32_t>(_namespaces.size());
        _namespaces.push_back(&versions);
        std::vector<Version*> releases;  // newest first, like the library's table
        for (std::uint32_t i = 0; i < versions.versionCount; i++) {
            const VersionInfo& info = versions.versions[i];
            // A version id that is already known keeps its Version object, so all libraries share
            // one object for each id. The reference lets the next line fill the new map entry.
            Version*& version = _versions[info.id];
            if (version == nullptr) version = new Version(info);
            if (info.kind == VERSION_RELEASE) releases.push_back(version);
        }
        // Without a release, the version slots and `rcVersion` stay as they are.
        if (releases.empty()) return;
        // Slots beyond the number of releases get the newest one. With the releases v3 and v2 and
        // four slots, the result is v3, v2, v3, v3.
        for (std::uint32_t i = 0; i < versions.slotCount; i++) {
            Version* version = i < releases.size() ? releases[i] : releases.front();
            versions.officialVersions[i] = version;
            versions.internalVersions[i] = version;
        }
        *versions.rcVersion = releases.front();
    }

    void AddType(Type* type) {
        std::unique_lock guard(_lock);
        const TypeInfo& info = type->GetInfo();
        // Both names are checked before anything is inserted, so a rejected type leaves no entry
        // behind. Looking it up by its TypeInfo gives null too.
        if (_byName.contains(info.name) || _byName.contains(info.wireName)) {
            // The lock is released before logging. If the logger used the registry while this
            // thread held the lock, the thread would block itself.
            guard.unlock();
            Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "Type %1 (%2) is already registered",
                                                        info.name, info.wireName);
            return;
        }
        _byName.emplace(info.name, type);
        // Has no effect if both names are equal, as for the plain types.
        _byName.emplace(info.wireName, type);
        _byInfo.emplace(&info, type);
        _types.push_back(type);
    }

private:
    // Code that is called from here must not use TypeRegistry, because Instance() is still
    // creating the object. The constructors of the type objects only store their records and look
    // up nothing.
    Registry() {
        for (const TypeInfo* info : {&gAnyTypeInfo, &gBoolTypeInfo, &gIntTypeInfo, &gLongTypeInfo, &gFloatTypeInfo,
                                     &gStringTypeInfo, &gDateTimeTypeInfo, &gBinaryTypeInfo}) {
            AddType(new Type(*info));
        }
        sDynamicDataType = CreateDataObjectType(&kDynamicDataRecord);
        AddType(sDynamicDataType);
        AddType(CreateManagedObjectType(&kManagedObjectRecord));
    }

    mutable std::shared_mutex _lock;
    // A type is listed under its schema name and its message name. The keys point to the texts in
    // the TypeInfo, which must stay in memory as long as the process uses the registry.
    std::unordered_map<std::string_view, Type*> _byName;
    std::unordered_map<const TypeInfo*, Type*> _byInfo;
    std::vector<Type*> _types;
    std::unordered_map<std::string_view, Version*> _versions;
    std::vector<const ArdlVersions*> _namespaces;
};

Type* FindOrThrow(const TypeInfo& info) {
    Type* type = TypeRegistry::Find(info);
    if (type == nullptr) ThrowRuntimeFault(std::string("Type ") + info.name + " is not registered");
    return type;
}

// A method that returns nothing has a result without a type, which is skipped.
void ResolveItem(const PropertyInfo& item) {
    if (item.type != nullptr) FindOrThrow(*item.type);
}

}  // namespace

constinit const DataClass DynamicData::sClass = {&kDynamicDataRecord, nullptr, nullptr, 0, &sDynamicDataType};

Type* FindType(const TypeInfo& info) { return TypeRegistry::Find(info); }

// The result isn't cached, so each call looks up the parent in the registry again.
Type* Type::GetParent() const { return _parent != nullptr ? FindOrThrow(*_parent) : nullptr; }

bool Type::IsA(const Type* ancestor) const {
    // Comparing pointers is enough, because the registry holds one type object for each TypeInfo.
    // The walk throws if it reaches a parent that isn't registered. A null `ancestor` gives false.
    for (const Type* type = this; type != nullptr; type = type->GetParent()) {
        if (type == ancestor) return true;
    }
    return false;
}

Type* Property::GetType() const { return FindOrThrow(*info->type); }

const std::vector<Property>& DataObjectType::Properties() const {
    // Acquire order makes the finished list visible to a thread that sees the pointer. No lock is
    // needed.
    const std::vector<Property>* properties = _properties.load(std::memory_order_acquire);
    if (properties != nullptr) return *properties;
    auto* created = new std::vector<Property>;
    // Starts with a copy of the parent's list, which is created in the same way if necessary. If
    // the parent isn't registered, this throws and nothing is cached, so a later call tries again.
    if (const Type* parent = GetParent()) *created = static_cast<const DataObjectType*>(parent)->Properties();
    // The index counts only the type's own properties. If the parent has a and b and this type
    // declares c, the list is a, b, c, and c has the index 0 with this record as its owner.
    for (int i = 0; _record.properties[i].type != nullptr; i++)
        created->push_back({&_record.properties[i], &_record, i});
    // If two threads get here, only one list is stored. The exchange then writes the winner's
    // pointer to `properties`, and the other thread deletes its own list and returns the stored
    // one.
    if (_properties.compare_exchange_strong(properties, created, std::memory_order_acq_rel)) return *created;
    delete created;
    return *properties;
}

const Property* DataObjectType::Find(std::string_view name) const {
    // Inherited properties come first, so they win if a name occurs twice.
    for (const Property& property : Properties()) {
        if (name == property.info->name) return &property;
    }
    return nullptr;
}

namespace {

// Enumerations aren't plain here, because they need the functions of their EnumType. Callers
// handle them before or apart from this check.
bool IsPlain(const PropertyInfo& info) {
    return !info.IsArray() && info.type->kind >= KIND_BOOL && info.type->kind <= KIND_BINARY;
}

}  // namespace

Welmo::Ref<Any> DataObjectType::Get(const DynamicData* object, const Property& property) const {
    void* value = property.GetPtr(object);
    // An empty array has no pointer either, so the result is null for it as well.
    if (value == nullptr) return {};
    const PropertyInfo& info = *property.info;
    if (!info.IsArray() && info.type->kind == KIND_ENUM) {
        return Welmo::Ref<Any>(static_cast<EnumType*>(property.GetType())->GetFuncs().box(*static_cast<int*>(value)));
    }
    // Arrays and objects are returned as they are, so a change to the result also changes the data
    // object. Plain values and enumerations are boxed instead.
    if (!IsPlain(info)) return Welmo::Ref<Any>(static_cast<Any*>(value));
    return WithPlainType(info.type->kind,
                         [&]<class T>() { return Welmo::Ref<Any>(Primitive<T>::Get(*static_cast<T*>(value))); });
}

void DataObjectType::Set(DynamicData* object, const Property& property, Any* value) const {
    const PropertyInfo& info = *property.info;
    // Null for a property that isn't optional continues below. Enumerations and plain values then
    // throw, while other kinds pass an empty Ref to setProperty().
    if (value == nullptr && info.IsOptional()) return Reset(object, property);
    if (!info.IsArray() && info.type->kind == KIND_ENUM) {
        // The value must have exactly this enumeration type. The check comes before setProperty(),
        // so the object is unchanged if it throws.
        if (value == nullptr || &value->_GetTypeInfo() != info.type) {
            Welmo::ThrowTypeMismatchException(DescribeType(info), value != nullptr ? DescribeClass(*value) : "null");
        }
        // setProperty() receives an untyped pointer, and what it must point to depends on the
        // property: an int for an enumeration, the C++ type for a plain value, and a Ref for
        // anything else.
        int number = static_cast<EnumType*>(property.GetType())->GetFuncs().getValue(value);
        property.owner->setProperty(object, property.index, &number);
    } else if (IsPlain(info)) {
        if (value == nullptr) Welmo::ThrowTypeMismatchException(DescribeType(info), "null");
        WithPlainType(info.type->kind, [&]<class T>() {
            // The content is copied first, so the property doesn't refer to the caller's
            // Primitive.
            T content = NarrowAnyTo<Primitive<T>>(value)->GetValue();
            property.owner->setProperty(object, property.index, &content);
        });
    } else {
        // Keeps the object alive during the call and provides the Ref that setProperty() reads.
        Welmo::Ref<Any> holder(value);
        property.owner->setProperty(object, property.index, &holder);
    }
}

void DataObjectType::Reset(DynamicData* object, const Property& property) const {
    // Does nothing if the owner's record has no function for resetting.
    if (property.owner->resetProperty != nullptr) property.owner->resetProperty(object, property.index);
}

// Counts the names up to the null entry that ends the table. The record and the functions are kept
// by reference, so they must live as long as the type.
EnumType::EnumType(const EnumTypeInfo* record, const EnumFuncs* functions)
    : Type(*record->type), _record(*record), _functions(*functions) {
    while (_record.values[_count] != nullptr) _count++;
}

const char* EnumType::GetTag(int value) const {
    // The number is the position in the table. With three names, 0 to 2 are valid and 3 throws.
    if (value < 0 || value >= _count) {
        ThrowRuntimeFault(std::to_string(value) + " is not a value of " + GetName());
    }
    return _record.values[value];
}

// Reverses GetTag(). The comparison is case-sensitive.
int EnumType::GetValue(std::string_view tag) const {
    for (int i = 0; i < _count; i++) {
        if (tag == _record.values[i]) return i;
    }
    ThrowRuntimeFault("\"" + std::string(tag) + "\" is not a value of " + GetName());
}

// Either `method` or `property` is set, and the other is null. A getter has no parameters.
ManagedMethod::ManagedMethod(ManagedObjectType* owner, int index, const MethodInfo* method,
                             const PropertyInfo* property)
    : _owner(owner), _index(index), _method(method), _property(property) {
    if (method == nullptr) return;
    for (const PropertyInfo* p = method->parameters; p->type != nullptr; p++) _parameters.push_back(p);
}

ManagedObjectType::ManagedObjectType(const ManagedTypeInfo& record)
    : Type(*record.type, record.parent), _record(record) {
    // Methods and properties share one sequence of indexes, methods first. Two methods and one
    // property get 0, 1 and 2, so the record's `methodObjects` array needs room for both groups.
    int index = 0;
    for (const MethodInfo* m = record.methods; m->name != nullptr; m++) {
        _methods.push_back(new ManagedMethod(this, index, m, nullptr));
        record.methodObjects[index++] = _methods.back();
    }
    for (const PropertyInfo* p = record.properties; p->type != nullptr; p++) {
        _properties.push_back(new ManagedMethod(this, index, nullptr, p));
        record.methodObjects[index++] = _properties.back();
    }
}

ManagedMethod* ManagedObjectType::GetWsdlMethod(std::string_view wireName) const {
    // Methods are searched first, so a method wins over a property with the same name.
    for (const auto* methods : {&_methods, &_properties}) {
        for (ManagedMethod* method : *methods) {
            if (wireName == method->GetWireName()) return method;
        }
    }
    return nullptr;
}

Welmo::Ref<Any> CreateArrayOf(const Type& itemType) {
    switch (itemType.GetKind()) {
        case KIND_ANY:
            ThrowRuntimeFault("An array cannot have the item type anyType");
        case KIND_DATA_OBJECT:
        case KIND_FAULT:
            // The C++ class of the items isn't known here, so the type's record creates the array.
            return static_cast<const DataObjectType&>(itemType).CreateArray();
        case KIND_MANAGED_OBJECT:
            // References to all interfaces use the same array class.
            return new DataArray<MoRef>;
        case KIND_ENUM:
            return static_cast<const EnumType&>(itemType).GetFuncs().createArray();
        default:
            return WithPlainType(itemType.GetKind(), []<class T>() { return Welmo::Ref<Any>(new Array<T>); });
    }
}

DataObjectType* CreateDataObjectType(const DataTypeInfo* record) { return new DataObjectType(*record); }

ManagedObjectType* CreateManagedObjectType(const ManagedTypeInfo* record) { return new ManagedObjectType(*record); }

TypeInfoLoader::TypeInfoLoader(const ArdlVersions* versions, Type** (*createTypes)(int& count)) {
    Registry& registry = Registry::Instance();
    // The versions are registered before createTypes() runs. Each type is then added under its own
    // lock, so other threads can see a library that is only partly registered.
    registry.AddNamespace(*versions);
    int count = 0;
    Type** types = createTypes(count);
    for (int i = 0; i < count; i++) registry.AddType(types[i]);
}

Type* TypeRegistry::Find(std::string_view name) { return Registry::Instance().Find(name); }
Type* TypeRegistry::Find(const TypeInfo& info) { return Registry::Instance().Find(info); }
std::vector<Type*> TypeRegistry::All() { return Registry::Instance().All(); }
Version* TypeRegistry::FindVersion(std::string_view id) { return Registry::Instance().FindVersion(id); }
std::vector<const ArdlVersions*> TypeRegistry::Namespaces() { return Registry::Instance().Namespaces(); }

void InitializeStaticTypes() {
    // Works on a copy of the list, because the lookups in the loop take the registry's lock
    // themselves.
    for (Type* type : TypeRegistry::All()) {
        // The result isn't needed. The call throws if the parent is missing.
        type->GetParent();
        if (const auto* data = dynamic_cast<const DataObjectType*>(type)) {
            // Properties() also creates and caches the list, so later calls find it ready.
            for (const Property& property : data->Properties()) property.GetType();
        } else if (const auto* managed = dynamic_cast<const ManagedObjectType*>(type)) {
            for (const ManagedMethod* property : managed->Properties()) ResolveItem(property->GetResult());
            for (const ManagedMethod* method : managed->Methods()) {
                ResolveItem(method->GetResult());
                for (const PropertyInfo* parameter : method->GetParameters()) ResolveItem(*parameter);
                // The list of faults ends with a null pointer.
                for (const TypeInfo* const* fault = method->GetInfo()->faults; *fault != nullptr; fault++) {
                    FindOrThrow(**fault);
                }
            }
        }
    }
}

}  // namespace Ardel
