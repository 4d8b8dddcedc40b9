#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Ardel {

class ManagedObjectType;

/// Names a managed object: its interface and its id ("ha-host"). Never changes, so it is shared and not copied.
class MoRef : public Any {
public:
    /// The type may be null, when the library that knows the interface isn't loaded.
    MoRef(ManagedObjectType* type, std::string id);

    ManagedObjectType* GetType() const { return _type; }
    const std::string& GetId() const { return _id; }

    Type* _GetType() const override;
    MoRef* _Clone() const override { return const_cast<MoRef*>(this); }
    /// The same interface and id.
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
