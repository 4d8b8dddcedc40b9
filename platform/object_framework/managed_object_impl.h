// Base classes for the managed objects that a process serves.
#pragma once

#include <string>

#include "platform/object_framework/managed_object.h"
#include "platform/runtime/locks.h"

namespace Ardel {

class PropertyProviderMixin : public virtual ManagedObject {
public:
    MoRef* _GetRef() override;
    void _Unregistered() override {}

    /// Notifies everyone who watches this object with WatchProperties() that a property has a new value. `path` names
    /// the property, for example "config". The caller may hold the object's lock.
    void _RecordAssign(const std::string& path);

protected:
    explicit PropertyProviderMixin(std::string id) : _id(std::move(id)) {}

private:
    const std::string _id;
    Welmo::AtomicRef<MoRef> _ref;
};

[[noreturn]] void ThrowNotImplemented();

/// The base class for implementations of an interface. An implementation derives from the interface and from this
/// class. The inherited lock is for the implementation and its callers. The framework doesn't use it.
class ManagedObjectImpl : public PropertyProviderMixin, public Welmo::System::RWLockableObjectImpl {
protected:
    explicit ManagedObjectImpl(std::string id) : PropertyProviderMixin(std::move(id)) {}
};

}  // namespace Ardel
