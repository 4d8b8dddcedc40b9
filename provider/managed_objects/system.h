// The managed object "pexaSystem", as far as C++ answers for it.
#pragma once

#include "platform/base_types/kor_skeletons.h"
#include "platform/kernel_control/shared_secret.h"
#include "platform/object_framework/managed_object_impl.h"

namespace Hostsvc {

class PexaSystemImpl : public Kor::Host::PexaSystemSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {"FetchPexaSharedSecret"};

    explicit PexaSystemImpl(const std::string& id) : ManagedObjectImpl(id) {}

    /// What the cluster's nodes prove themselves with.
    std::string FetchPexaSharedSecret() override { return KelmCtl::Pexa::PexaUtil::FetchPexaSharedSecret(true); }
};

}  // namespace Hostsvc
