#include "provider/managed_objects/object_system.h"

#include "platform/kernel_control/pexa_info.h"
#include "provider/backend/disk_faults.h"
#include "provider/resync/syncing_objects.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using KelmCtl::Pexa::PexaUtilDataEfficiency;
using Kor::Pexa::DedupObjectInfo;
using Kor::Pexa::DedupObjectResyncInfo;
using Welmo::Ref;

namespace {

[[noreturn]] void Refuse(const std::exception& e) {
    Pexasvc::MakePexaMessageFault("orvanta.pexa.objectsystem.msg.getdedupstoreviewfailed", {{"error", e.what()}})
        ->Raise();
}

/// Returns true if the host's cluster can have deduplication stores. This requires hosts with storage pools, and global
/// deduplication must be enabled.
bool HasDedupStores() {
    try {
        const Ref<KelmCtl::Pexa::PexaInfo> kernel = HostCtl::PexaPluginFactory::GetPexaPlugin();
        const KelmCtl::Pexa::PexaInfoCluster& cluster = kernel->GetInfoCluster();
        return cluster.GetClusterInfo(true)->enabled && PexaUtilDataEfficiency::IsPexa2GlobalDedupFssEnabled() &&
               cluster.IsPexaKrennEnabled(true);
    } catch (const std::exception& e) {
        Refuse(e);
    }
}

/// Converts the objects to API types, and appends their uuids to `uuids`. Returns null if there are no objects.
Ref<Ardel::DataArray<DedupObjectInfo>> Describe(const std::vector<KelmCtl::Pexa::DedupObject>& objects,
                                                std::vector<std::string>& uuids) {
    if (objects.empty()) return {};
    Ref<Ardel::DataArray<DedupObjectInfo>> infos(new Ardel::DataArray<DedupObjectInfo>);
    for (const KelmCtl::Pexa::DedupObject& object : objects) {
        const Ref<DedupObjectInfo> info(new DedupObjectInfo);
        info->id = static_cast<int>(object.id);
        info->uuid = PexaUuidToText(object.uuid);
        uuids.push_back(info->uuid);
        infos->push_back(info);
    }
    return infos;
}

/// Returns how much data of these objects still has to be resynchronized. If there are objects, but none of them is
/// resynchronizing, the result has no values.
Ref<DedupObjectResyncInfo> QueryResync(const std::vector<std::string>& uuids) {
    Ref<DedupObjectResyncInfo> info(new DedupObjectResyncInfo);
    PexaResync::SyncingObjectPageQuery query;
    query.limit = static_cast<int>(uuids.size());
    query.includeSummary = true;
    if (!uuids.empty()) PexaResync::QuerySyncingPexaObjectsByUuid(uuids, query);
    if (uuids.empty() || !query.objects->empty()) {
        info->totalBytesToSync = query.totalBytesToSync;
        info->objects = query.objects;
    }
    return info;
}

}  // namespace

void PexaObjectSystemImpl::GetDedupStoreView(Ardel::MoRef*, Ardel::Array<std::string>* dedupStoreUuids,
                                             Kor::Pexa::DedupInfoQueryOptions* queryOptions, Ref<Stores>& stores) {
    if (!HasDedupStores()) return;
    std::vector<std::string> asked;
    if (dedupStoreUuids != nullptr) asked = *dedupStoreUuids;
    KelmCtl::Pexa::DedupStoreView view{};
    try {
        PexaUtilDataEfficiency::GetDedupStoreView(asked, view);
    } catch (const PexaCtlException& e) {
        Refuse(e);
    }
    if (view.stores.empty()) return;
    const bool includeResync = queryOptions != nullptr && queryOptions->includeResyncInfo.GetValueOr(false);
    const Ref<Stores> described(new Stores);
    for (const KelmCtl::Pexa::DedupStore& store : view.stores) {
        const Ref<Kor::Pexa::DedupStoreView> info(new Kor::Pexa::DedupStoreView);
        info->dedupStoreUuid = PexaUuidToText(store.uuid);
        info->configuredChunkObjNum = static_cast<int>(view.chunkObjectCount);
        info->configuredHashObjNum = static_cast<int>(view.hashObjectCount);
        std::vector<std::string> uuids;
        info->chunkObjects = Describe(store.chunkObjects, uuids);
        info->hashObjects = Describe(store.hashObjects, uuids);
        if (includeResync) {
            info->detail = new Kor::Pexa::DedupStoreDetail;
            info->detail->resyncInfo = QueryResync(uuids);
        }
        described->push_back(info);
    }
    stores = described;
}

}  // namespace Hostsvc
