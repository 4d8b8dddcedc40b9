#include "platform/object_framework/any.h"

#include "platform/object_framework/array.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/text.h"
#include "platform/object_framework/type.h"

namespace Ardel {

std::string Any::ToString() const { return FormatValue(this, false); }

void Any::_DiffProperties(const Any* other, const std::string& path, PropertyDiffSet& diffSet) const {
    if (!_IsEqual(other, false)) diffSet.Add(path);
}

namespace {

/// Takes a reference that is never released, so that the object exists until the process ends.
Primitive<bool>* KeepForever(Primitive<bool>* box) {
    box->IncRef();
    return box;
}

bool IsNullOrEmpty(const Any* value) {
    if (value == nullptr) return true;
    const Shape shape = value->_GetShape();
    return (shape == Shape::Array || shape == Shape::DataArray) &&
           static_cast<const AnyArray*>(value)->_GetCount() == 0;
}

bool IsSameClass(const Any& one, const Any& other) {
    return one._GetShape() == other._GetShape() && &one._GetTypeInfo() == &other._GetTypeInfo();
}

}  // namespace

Primitive<bool>* const Primitive<bool>::Factory::sTrue = KeepForever(new Primitive(true));
Primitive<bool>* const Primitive<bool>::Factory::sFalse = KeepForever(new Primitive(false));

bool AreEqualAnysInt(const Any* mine, const Any* theirs, int, bool ignoreUnsetInOther) {
    if (IsNullOrEmpty(theirs)) return ignoreUnsetInOther || IsNullOrEmpty(mine);
    if (IsNullOrEmpty(mine)) return false;
    return IsSameClass(*mine, *theirs) && mine->_IsEqual(theirs, ignoreUnsetInOther);
}

void DiffAnyPropertiesInt(const Any* mine, const Any* theirs, const std::string& path, const char* name, int flags,
                          PropertyDiffSet& diffSet) {
    if (mine != nullptr && theirs != nullptr && mine->_GetShape() == Shape::DataObject && IsSameClass(*mine, *theirs)) {
        mine->_DiffProperties(theirs, path + name, diffSet);
    } else if (!AreEqualAnysInt(mine, theirs, flags, false)) {
        diffSet.Add(path + name);
    }
}

Any* EnsureArray(Welmo::Ref<Any>& member, Any* (*create)()) {
    static_assert(sizeof(member) == sizeof(Any*));
    auto* slot = reinterpret_cast<Any**>(&member);
    Any* array = __atomic_load_n(slot, __ATOMIC_ACQUIRE);
    if (array != nullptr) return array;
    Any* created = create();
    created->IncRef();  // the reference that `member` holds
    if (__atomic_compare_exchange_n(slot, &array, created, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE)) return created;
    created->DecRef();
    return array;
}

DataArrayBase::~DataArrayBase() = default;

DataArrayBase::DataArrayBase(const DataArrayBase& other) : AnyArray(other) {
    _items.reserve(other._items.size());
    for (const Welmo::Ref<Any>& item : other._items) {
        _items.emplace_back(item.Get() != nullptr ? item->_Clone() : nullptr);
    }
}

Type* DataArrayBase::_GetType() const { return FindType(_GetTypeInfo()); }

bool DataArrayBase::_IsEqual(const Any* other, bool ignoreUnsetInOther) const {
    const auto& theirs = static_cast<const DataArrayBase*>(other)->_items;
    if (_items.size() != theirs.size()) return false;
    const bool holdsObjects = _GetTypeInfo().kind != KIND_MANAGED_OBJECT;
    for (std::size_t i = 0; i < _items.size(); i++) {
        if (holdsObjects) {
            if (!AreEqualObjects(static_cast<const DynamicData*>(_items[i].Get()),
                                 static_cast<const DynamicData*>(theirs[i].Get()), ignoreUnsetInOther)) {
                return false;
            }
        } else if (!AreEqualAnysInt(_items[i].Get(), theirs[i].Get(), 0, ignoreUnsetInOther))
            return false;
    }
    return true;
}

void DataArrayBase::AppendItem(Welmo::Ref<Any> item) {
    if (item && !IsSingleValueOf(*item, _GetTypeInfo())) {
        Welmo::ThrowTypeMismatchException(GetClassName(_GetTypeInfo()), DescribeClass(*item));
    }
    _items.push_back(std::move(item));
}

MoRef::MoRef(ManagedObjectType* type, std::string id) : _type(type), _id(std::move(id)) {}

Type* MoRef::_GetType() const { return _type; }

const TypeInfo& MoRef::_GetTypeInfo() const { return gArdlManagedObjectTypeInfo; }

bool MoRef::_IsEqual(const Any* other, bool) const {
    const auto* theirs = static_cast<const MoRef*>(other);
    return _type == theirs->_type && _id == theirs->_id;
}

Welmo::Ref<MoRef> MakeMoRef(ManagedObjectType* type, const std::string& id) {
    return Welmo::Ref<MoRef>(new MoRef(type, id));
}

}  // namespace Ardel
