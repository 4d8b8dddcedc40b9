// The managed object "ha-pexa-disk-management-system", as far as C++ answers for it.
#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/host_system/provider.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

/// Scripts answer for the methods that aren't declared here.
class PexaDiskManagementSystemImpl : public Kor::Host::PexaDiskManagementSystemSkeleton,
                                     public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {};

    PexaDiskManagementSystemImpl(const std::string& id, const Welmo::Ref<PexaSystemProvider>& provider)
        : ManagedObjectImpl(id), _provider(provider) {}

private:
    const Welmo::Ref<PexaSystemProvider> _provider;
};

}  // namespace Hostsvc
