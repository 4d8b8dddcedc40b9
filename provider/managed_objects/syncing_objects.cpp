// Lists objects that are resynchronizing, and the top-level folders of a datastore.
#include "provider/resync/syncing_objects.h"

#include "platform/object_framework/base_faults.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/managed_objects/container.h"
#include "provider/managed_objects/system_ex.h"

namespace Hostsvc {

using Kor::Pexa::Host::PexaSyncingObjectQueryResult;
using Welmo::Ref;

void PexaSystemExImpl::QuerySyncingPexaObjects(Names* uuids, const Welmo::Optional<int>& start,
                                               const Welmo::Optional<int>& limit,
                                               const Welmo::Optional<bool>& includeSummary,
                                               Ref<PexaSyncingObjectQueryResult>& result) {
    constexpr int kDefaultLimit = 100;
    constexpr int kMaxObjects = 200;
    PexaResync::SyncingObjectPageQuery page;
    page.start = start.GetValueOr(0);
    page.limit = limit.GetValueOr(kDefaultLimit);
    page.includeSummary = includeSummary.GetValueOr(true);
    if (page.start < 0) Ardel::ThrowInvalidArgument("start");
    if (page.limit < 0 || page.limit > kMaxObjects || (page.limit == 0 && !page.includeSummary)) {
        Ardel::ThrowInvalidArgument("limit");
    }

    if (uuids == nullptr || uuids->empty()) {
        PexaResync::QuerySyncingPexaObjects(page);
    } else {
        PexaResync::QuerySyncingPexaObjectsByUuid(*uuids, page);
    }
    const Ref<PexaSyncingObjectQueryResult> answer(new PexaSyncingObjectQueryResult);
    if (!page.objects->empty()) answer->objects = page.objects;
    if (page.includeSummary) {
        answer->totalObjectsToSync = page.syncingObjectCount;
        answer->totalBytesToSync = page.totalBytesToSync;
        answer->totalRecoveryETA = page.maxRecoveryETA;
    }
    result = answer;
}

void PexaSystemExImpl::GetTopLevelDirectories(const OptionalText& datastore,
                                              Ref<Ardel::DataArray<Kor::KeyValue>>& result) {
    const std::string id = datastore.GetValueOr("");
    DatastoreContainer found;
    if (!id.empty()) found = FindContainer(id, "cidStr: " + id, *_logger);
    if (found.container == found.cluster) found.container = {};  // this is the cluster's default datastore
    _logger->Log(Welmo::LEVEL_VERBOSE, "GetTopLevelDirectories for nuvko container %1, pexaUuid %2, subClusterUuid %3",
                 id.empty() ? "default" : id, FormatUuidLogArg(&found.container), FormatUuidLogArg(&found.cluster));
    std::vector<PexaQuilmUtil::QuilmUtil::NamedObject> names;
    try {
        PexaQuilmUtil::QuilmUtil().GetNuvkoNamesForParent(found.container, found.cluster, names);
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "GetTopLevelDirectories failed due to the error: %1", e);
        throw;
    }
    result = new Ardel::DataArray<Kor::KeyValue>;
    for (const auto& [uuid, name] : names) {
        const Ref<Kor::KeyValue> directory(new Kor::KeyValue);
        directory->key = uuid;
        directory->value = name;
        result->push_back(directory);
    }
}

}  // namespace Hostsvc
