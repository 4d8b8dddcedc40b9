// Lists storage objects and their I/O counters, finds objects with an old format, and queries the clusters' sizes and
// the AWS credentials.
#include <map>

#include "platform/directory/object_configuration.h"
#include "platform/directory/quilm.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/managed_objects/system_ex.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"
#include "types/kor/pexa/cluster_configuration.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaIoCounters;
using HostCtl::PexaPluginFactory::GetPexaPlugin;
using Kor::Pexa::ClusterRuntimeInfo;
using Welmo::Ref;

namespace {

[[noreturn]] void ThrowSystemError(const std::string& reason) {
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

/// Runs a function that calls the storage kernel. Throws SystemError if the kernel returns an error.
template <class Work>
void CallKernel(const Work& work) {
    try {
        work();
    } catch (const PexaCtlException& e) {
        ThrowSystemError(e.GetMessage());
    }
}

PEXAUUID ReadCluster(const std::string& text) {
    PEXAUUID uuid{};
    if (!PexaUuidFromText(text, uuid)) ThrowSystemError("Invalid cluster uuid: " + text);
    return uuid;
}

/// Returns the counters as pairs of name and value, sorted by name.
void Describe(const PexaIoCounters& counters, Ref<PexaSystemExImpl::Pairs>& pairs) {
    const std::map<std::string, uint64_t> sorted = {
#define COUNTER(name) {#name, counters.name},
#define UNNAMED(count)
#include "platform/kernel_control/io_counters.def"
#undef UNNAMED
#undef COUNTER
    };
    pairs = new PexaSystemExImpl::Pairs;
    for (const auto& [name, value] : sorted) {
        const Ref<Kor::KeyValue> pair(new Kor::KeyValue);
        pair->key = name;
        pair->value = std::to_string(value);
        pairs->push_back(pair);
    }
}

/// Limits the query to one cluster. If `cluster` isn't set, the query searches all clusters.
QuilmQuery InCluster(const Welmo::Optional<PEXAUUID>& cluster, QuilmQuery query) {
    if (cluster.IsSet()) {
        query.cluster = cluster.GetValue();
    } else {
        query.flags |= QuilmQuery::kAnyCluster;
    }
    return query;
}

/// Returns false if the object has no owner and the directory says that all its copies are absent.
bool IsPresent(const QUILMEntryHeader& object, const Welmo::Optional<PEXAUUID>& cluster) {
    if (!object.owner.IsZero()) return true;
    const KELM_ReturnStatus status =
        HeaderWalk(InCluster(cluster, EntryOf(QUILM_TYPE_DOBM_ALLABSENT, object.uuid))).Find();
    if (status != KELM_OK && status != KELM_NOT_FOUND) ThrowSystemError(KelmStatusToString(status));
    return status == KELM_NOT_FOUND;
}

/// Returns true if the object's format version is lower than `version`. Returns false if the object's configuration
/// can't be read.
bool IsOlderThan(uint32_t version, const QUILMEntryHeader& object) {
    PexaDobmNode* root = nullptr;
    if (PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, object.Payload(), object.payloadLength, &root) != KELM_OK) {
        MainLog().Log(Welmo::LEVEL_ERROR, "Failed to get info for DOBM_OBJECT: %1.", PexaUuidToText(object.uuid));
        return false;
    }
    const bool isOlder = root->objectVersion < version;
    PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root);
    return isOlder;
}

/// Returns how many components this host's disks store for the cluster, or 0 if the host isn't in the cluster. A
/// component is a part of an object, such as one of its copies.
int CountComponents(const PEXAUUID& cluster) {
    EntryWalk entry(OwnEntry(QUILM_TYPE_NODE_USAGE, kThisHostUuid, cluster));
    const KELM_ReturnStatus status = entry.Find();
    if (status == KELM_NOT_FOUND || status == KELM_SHUTTING_DOWN) return 0;
    if (status != KELM_OK) ThrowSystemError(KelmStatusToString(status));
    QuilmPayload<QuilmNodeUsage> usage;
    return usage.Read(*entry) == KELM_OK ? static_cast<int>(usage->componentsReserved) : 0;
}

}  // namespace

void PexaSystemExImpl::GetDobmObjects(Ref<Names>& uuids) {
    uuids = new Names;
    CallKernel([&] { GetPexaPlugin()->GetObjectUuids(*uuids); });
}

void PexaSystemExImpl::GetDobmObjectStats(const std::string& object, Ref<Pairs>& pairs) {
    PexaIoCounters counters{};
    CallKernel([&] { GetPexaPlugin()->GetObjectStats(object, counters); });
    Describe(counters, pairs);
}

void PexaSystemExImpl::GetDobmClientRoleStats(Ref<Pairs>& pairs) {
    PexaIoCounters counters{};
    CallKernel([&] { GetPexaPlugin()->GetClientRoleStats(counters); });
    Describe(counters, pairs);
}

void PexaSystemExImpl::QueryObjectsNeedUpgrade(int targetVersion, const Welmo::Optional<int>& limit,
                                               const OptionalText& clusterUuid, Ref<Names>& uuids) {
    constexpr int kDefaultLimit = 3000;
    const auto maxCount = static_cast<uint32_t>(limit.IsSet() ? limit.GetValue() : kDefaultLimit);
    Welmo::Optional<PEXAUUID> cluster;
    if (clusterUuid.IsSet()) cluster = ReadCluster(clusterUuid.GetValue());
    const PexaQuilmUtil::QuilmUtil directory;
    const Ref<Names> found(new Names);
    EntryWalk objects(InCluster(cluster, AllEntries(QUILM_TYPE_DOBM_OBJECT)));
    while (found->size() < maxCount && objects.Next()) {
        if (IsOlderThan(static_cast<uint32_t>(targetVersion), *objects) && IsPresent(*objects, cluster)) {
            found->push_back(PexaUuidToText(objects->uuid));
        }
    }
    KELM_ReturnStatus status = objects.GetStatus();
    if (status == KELM_OK && found->size() < maxCount) status = CheckClusterReady(cluster.GetValueOr({}), KELM_OK);
    if (status == KELM_SHUTTING_DOWN) {
        found->clear();  // the host isn't in a cluster, or has just left one
    } else if (status != KELM_OK) {
        ThrowSystemError(KelmStatusToString(status));
    }
    uuids = found;
}

void PexaSystemExImpl::QueryClusterRuntimeInfo(Names* clusterUuids,
                                               Ref<Ardel::DataArray<ClusterRuntimeInfo>>& clusters) {
    std::vector<std::string> uuids;
    if (clusterUuids != nullptr) uuids = *clusterUuids;
    if (uuids.empty()) {
        CallKernel([&] { uuids = GetPexaPlugin()->GetInfoCluster().GetPexaClusterUuidList(); });
    }
    const PexaQuilmUtil::QuilmUtil directory;
    const Ref<Ardel::DataArray<ClusterRuntimeInfo>> infos(new Ardel::DataArray<ClusterRuntimeInfo>);
    for (const std::string& uuid : uuids) {
        MainLog().Log(Welmo::LEVEL_INFO, "Query components count for cluster %1", uuid);
        const Ref<ClusterRuntimeInfo> info(new ClusterRuntimeInfo);
        info->clusterUuid = uuid;
        info->totalComponentsCount = CountComponents(ReadCluster(uuid));
        infos->push_back(info);
    }
    clusters = infos;
}

void PexaSystemExImpl::QueryPexaAwsCredentials(Ref<Kor::Pexa::Host::PexaAwsCredentials>& credentials) {
    const Ref<Kor::Pexa::Host::PexaAwsCredentials> known(new Kor::Pexa::Host::PexaAwsCredentials);
    std::string token;
    std::string region;
    GetPexaPlugin()->GetInfoEncrypt().QueryPexaAwsCredentials(known->accessKeyId, known->secretAccessKey, token,
                                                              region);
    known->sessionToken = token;
    known->region = region;
    credentials = known;
}

}  // namespace Hostsvc
