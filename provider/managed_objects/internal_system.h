// The managed object "ha-pexa-internal-system".
#pragma once

#include "platform/base_types/kor_skeletons.h"
#include "platform/object_framework/managed_object_impl.h"

namespace Hostsvc {

class PexaInternalSystemImpl : public Kor::Host::PexaInternalSystemSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {};

    explicit PexaInternalSystemImpl(const std::string& id) : ManagedObjectImpl(id) {}
};

}  // namespace Hostsvc
