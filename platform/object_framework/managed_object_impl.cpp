#include "platform/object_framework/managed_object_impl.h"

#include "platform/object_framework/property_watch.h"

namespace Ardel {

MoRef* PropertyProviderMixin::_GetRef() {
    if (MoRef* ref = _ref.Get()) return ref;
    return _ref.InstallIfEmpty(new MoRef(_GetType(), _id));
}

void PropertyProviderMixin::_RecordAssign(const std::string& path) { NotifyAssigned(_id, path); }

}  // namespace Ardel
