// What served objects have in common.
#pragma once

#include <string>

#include "platform/object_framework/managed_object.h"
#include "platform/runtime/locks.h"

namespace Ardel {

class PropertyProviderMixin : public virtual ManagedObject {
public:
    MoRef* _GetRef() override;
    void _Unregistered() override {}

    /// Tells all who watch the object that the property of this path ("config") has a new value. May be called under
    /// the object's lock.
    void _RecordAssign(const std::string& path);

protected:
    explicit PropertyProviderMixin(std::string id) : _id(std::move(id)) {}

private:
    const std::string _id;
    Welmo::AtomicRef<MoRef> _ref;
};

/// Raises Fault::NotImplemented.
[[noreturn]] void ThrowNotImplemented();

/// Base of the classes that serve an interface, beside the interface itself. Its lock is for the class and its callers;
/// the framework doesn't take it.
class ManagedObjectImpl : public PropertyProviderMixin, public Welmo::System::RWLockableObjectImpl {
protected:
    explicit ManagedObjectImpl(std::string id) : PropertyProviderMixin(std::move(id)) {}
};

}  // namespace Ardel
