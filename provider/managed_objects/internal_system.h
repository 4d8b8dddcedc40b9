// The managed object "ha-pexa-internal-system".
#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/managed_objects/directory_dump.h"

namespace Hostsvc {

class PexaInternalSystemImpl : public Kor::Host::PexaInternalSystem, public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {"QueryQuilm"};

    explicit PexaInternalSystemImpl(const std::string& id);

    /// What the cluster's directory holds: see directory_dump.h.
    std::string QueryQuilm(DumpRequest::Items* queries) override;

private:
    const uint32_t _memoryMax;  // bytes of one answer
};

}  // namespace Hostsvc
