#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Ardel {

class ManagedObjectType;

/// A reference to a managed object. It contains the object's interface and its id, such as "ha-host". References never
/// change, so they are shared instead of copied.
class MoRef : public Any {
public:
    /// `type` may be null if the library that contains the interface isn't loaded.
    MoRef(ManagedObjectType* type, std::string id);

    ManagedObjectType* GetType() const { return _type; }
    const std::string& GetId() const { return _id; }

    Type* _GetType() const override;
    MoRef* _Clone() const override { return const_cast<MoRef*>(this); }
    /// Returns true if both references have the same interface and id.
    bool _IsEqual(const Any* other, bool ignoreUnsetInOther) const override;
    Shape _GetShape() const override { return Shape::Reference; }
    const TypeInfo& _GetTypeInfo() const override;
    static const TypeInfo& _GetStaticTypeInfo() { return gArdlManagedObjectTypeInfo; }

private:
    ManagedObjectType* const _type;
    const std::string _id;
};

Welmo::Ref<MoRef> MakeMoRef(ManagedObjectType* type, const std::string& id);

}  // namespace Ardel
