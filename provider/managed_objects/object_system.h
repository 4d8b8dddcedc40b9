#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "types/kor/pexa/dedup_stores.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

/// Serves one method of the managed object "pexa-object-system". Python scripts serve its other methods.
class PexaObjectSystemImpl : public Kor::Cluster::PexaObjectSystemSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that this class implements, by their names in API calls. A script can implement others.
    static constexpr std::initializer_list<const char*> kServed = {"PexaKrennGetDedupStoreView"};

    explicit PexaObjectSystemImpl(const std::string& id) : ManagedObjectImpl(id) {}

    using Stores = Ardel::DataArray<Kor::Pexa::DedupStoreView>;
    /// Returns the deduplication stores with these uuids, or all stores of the host's cluster if no uuids are given.
    /// `stores` is left unset if there are none. `cluster` is ignored.
    void GetDedupStoreView(Ardel::MoRef* cluster, Ardel::Array<std::string>* dedupStoreUuids,
                           Kor::Pexa::DedupInfoQueryOptions* queryOptions, Welmo::Ref<Stores>& stores) override;
};

}  // namespace Hostsvc
