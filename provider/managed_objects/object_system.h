// The managed object "pexa-object-system", as far as C++ answers for it.
#pragma once

#include "platform/object_framework/managed_object_impl.h"
#include "types/kor/pexa/dedup_stores.h"
#include "types/pexamgmt_skeletons.h"

namespace Hostsvc {

class PexaObjectSystemImpl : public Kor::Cluster::PexaObjectSystemSkeleton, public Ardel::ManagedObjectImpl {
public:
    /// The methods that C++ answers, by their names on the wire.
    static constexpr std::initializer_list<const char*> kServed = {"PexaKrennGetDedupStoreView"};

    explicit PexaObjectSystemImpl(const std::string& id) : ManagedObjectImpl(id) {}

    using Stores = Ardel::DataArray<Kor::Pexa::DedupStoreView>;
    /// The deduplication stores of these uuids that the host's cluster has, or all. No answer where there is none. The
    /// cluster has no effect.
    void GetDedupStoreView(Ardel::MoRef* cluster, Ardel::Array<std::string>* dedupStoreUuids,
                           Kor::Pexa::DedupInfoQueryOptions* queryOptions, Welmo::Ref<Stores>& stores) override;
};

}  // namespace Hostsvc
