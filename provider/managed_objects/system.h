#pragma once

#include "platform/base_types/kor_skeletons.h"
#include "platform/kernel_control/shared_secret.h"
#include "platform/object_framework/managed_object_impl.h"

namespace Hostsvc {

/// Serves one method of the managed object "pexaSystem". Python scripts serve its other methods.
class PexaSystemImpl : public Kor::Host::PexaSystemSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that this class implements, by their names in API calls. A script can implement others.
    static constexpr std::initializer_list<const char*> kServed = {"FetchPexaSharedSecret"};

    explicit PexaSystemImpl(const std::string& id) : ManagedObjectImpl(id) {}

    /// Returns the shared secret with which the cluster's nodes authenticate each other.
    std::string FetchPexaSharedSecret() override { return KelmCtl::Pexa::PexaUtil::FetchPexaSharedSecret(true); }
};

}  // namespace Hostsvc
