// The managed object "pexa-object-system", as far as C++ answers for it.
#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

class PexaObjectSystemImpl : public Kor::Cluster::PexaObjectSystemSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {};

    explicit PexaObjectSystemImpl(const std::string& id) : ManagedObjectImpl(id) {}
};

}  // namespace Hostsvc
