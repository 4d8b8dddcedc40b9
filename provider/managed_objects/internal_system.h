#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "provider/managed_objects/directory_dump.h"

namespace Hostsvc {

/// Serves the managed object "ha-pexa-internal-system", through which API clients read the cluster's directory.
class PexaInternalSystemImpl : public Kor::Host::PexaInternalSystem, public Ardel::ManagedObjectImpl {
public:
    /// The methods that this class implements, by their names in API calls.
    static constexpr std::initializer_list<const char*> kServed = {"QueryQuilm"};

    explicit PexaInternalSystemImpl(const std::string& id);

    /// Returns entries of the cluster's directory as JSON. directory_dump.h describes the queries and the result.
    std::string QueryQuilm(DumpRequest::Items* queries) override;

private:
    const uint32_t _memoryMax;  // maximum size of the JSON text, in bytes
};

}  // namespace Hostsvc
