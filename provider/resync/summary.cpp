#include "provider/resync/summary.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/resync/syncing_objects.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace PexaResync {

using Kor::Pexa::Host::PexaObjectSyncState;
using Kor::Pexa::Host::PexaSyncingObjectQueryResult;
using Kor::Pexa::Host::PexaSyncingObjectRecoveryDetails;
using Welmo::Ref;

namespace {

constexpr int64_t kMaxObjects = 200;
constexpr uint32_t kDedupClass = 11;

/// The parameters of a query. The constructor throws InvalidArgument if the requested page is invalid.
struct Filter {
    explicit Filter(const Kor::Cluster::PexaSyncingObjectFilter* given) {
        if (given == nullptr) return;
        resyncType = given->resyncType.GetValueOr("");
        resyncStatus = given->resyncStatus.GetValueOr("");
        includeDedupObject =
            given->includeDedupObject.GetValueOr(false) && KelmCtl::Pexa::PexaUtil::IsPexa2GlobalDedupVornelEnabled();
        offset = given->offset.GetValueOr(0);
        numberOfObjects = given->numberOfObjects.GetValueOr(0);
        if (offset < 0) Ardel::ThrowInvalidArgument("offset");
        if (numberOfObjects < 0) Ardel::ThrowInvalidArgument("numberOfObjects");
        if (numberOfObjects > kMaxObjects) {
            Ardel::ThrowInvalidArgument("user defined number of syncing objects exceeds maximum limit");
        }
    }
    bool Matches(const char* status) const { return resyncStatus.empty() || resyncStatus == status; }
    bool Matches(const PexaDobmNode& node) const {
        if (!Matches(GetComponentSyncStatus(node))) return false;
        if (resyncType.empty()) return true;
        if (node.componentFlagsPresent == 0) return false;
        const std::vector<std::string> reasons = GetSyncReasonsFromComponentFlags(node.componentFlags);
        return std::ranges::find(reasons, resyncType) != reasons.end();
    }

    std::string resyncType;
    std::string resyncStatus;
    int64_t offset = 0;
    int64_t numberOfObjects = 0;
    bool includeDedupObject = false;
};

/// The amount of work with the same status: active, suspended or queued.
struct Total {
    int64_t objects = 0;
    int64_t bytes = 0;
    int64_t seconds = 0;
};

/// Keeps the components with the most data to resynchronize, so that they can be logged.
class TopComponents {
public:
    void Add(const PEXAUUID& uuid, uint64_t bytes) {
        if (_components.size() == kMaxComponents && bytes <= _components.front().first) return;
        _components.emplace_back(bytes, uuid);
        std::ranges::push_heap(_components, std::greater<>());  // keeps the smallest component at the front
        if (_components.size() <= kMaxComponents) return;
        std::ranges::pop_heap(_components, std::greater<>());
        _components.pop_back();
    }
    void Write() const {
        for (const auto& [bytes, uuid] : _components) {
            MainLog().Log(Welmo::LEVEL_VERBOSE, "resynceta: Top %1 components: UUID %2, BytesToSync = %3",
                          kMaxComponents, PexaUuidToText(uuid), bytes);
        }
    }

private:
    static constexpr std::size_t kMaxComponents = 20;
    std::vector<std::pair<uint64_t, PEXAUUID>> _components;
};

/// Sums up the resynchronizing objects while walking over all objects.
class Walk {
public:
    explicit Walk(const Filter& filter) : _filter(filter) {}

    void Add(const QUILMEntryHeader& entry, const PexaDobmNode& root) {
        const std::vector<const PexaDobmNode*> components = ListSyncingComponents(root);
        if (components.empty() || !MayBeReached(entry.uuid)) return;
        Ref<PexaObjectSyncState> object;
        bool isActive = false;
        bool isSuspended = false;
        for (const PexaDobmNode* node : components) {
            if (!_filter.Matches(*node)) continue;
            const DiskContext* disk = _disks.QueryDiskContext(node->diskUuid);
            const uint64_t bytes = GetBytesToSync(*node);
            if (disk != nullptr) {
                Group& group = groups[disk->diskGroupUuid];
                group.diskType = disk->diskType;
                group.bytes += bytes;
            }
            if (root.objectClass == kDedupClass && !_filter.includeDedupObject) {
                // Count these objects although the filter can't include them without global deduplication. Otherwise,
                // the total could be 0 while they are still resynchronizing.
                if (!KelmCtl::Pexa::PexaUtil::IsPexa2GlobalDedupVornelEnabled()) ++objectCount;
                return;
            }
            topComponents.Add(node->uuid, bytes);
            const bool isNodeActive = std::string_view("active") == GetComponentSyncStatus(*node);
            (isNodeActive ? isActive : isSuspended) = true;
            (isNodeActive ? active : suspended).bytes += static_cast<int64_t>(bytes);
            if (!object) object = new PexaObjectSyncState;
            if (IsOnPage(objectCount + 1)) {
                if (node->componentFlagsPresent == 0) {
                    MainLog().Log(Welmo::LEVEL_WARNING, "resynceta: reason not found for component: %1",
                                  PexaUuidToText(node->uuid));
                }
                object->GetComponents()->push_back(DescribeComponent(*node, bytes, disk));
            }
        }
        if (!object) return;
        active.objects += isActive ? 1 : 0;
        suspended.objects += isSuspended ? 1 : 0;
        if (!IsOnPage(++objectCount)) return;
        object->uuid = PexaUuidToText(entry.uuid);
        objects.push_back(object);
    }

    struct Group {
        uint8_t diskType = 0;
        uint64_t bytes = 0;
    };
    std::map<std::string, Group> groups;
    TopComponents topComponents;
    Total active;
    Total suspended;
    int64_t objectCount = 0;
    std::vector<Ref<PexaObjectSyncState>> objects;

private:
    bool IsOnPage(int64_t number) const {
        return number > _filter.offset && number - _filter.offset <= _filter.numberOfObjects;
    }

    const Filter& _filter;
    DiskContexts _disks;
};

Ref<PexaSyncingObjectQueryResult> Describe(const Walk& walk, const Total& queued) {
    Ref<PexaSyncingObjectQueryResult> result(new PexaSyncingObjectQueryResult);
    result->totalObjectsToSync = walk.objectCount + queued.objects;
    result->totalBytesToSync = walk.active.bytes + walk.suspended.bytes + queued.bytes;
    result->totalRecoveryETA = walk.active.seconds + walk.suspended.seconds + queued.seconds;
    for (const Ref<PexaObjectSyncState>& object : walk.objects) result->GetObjects()->push_back(object);
    const Ref<PexaSyncingObjectRecoveryDetails> details(new PexaSyncingObjectRecoveryDetails);
    details->activelySyncingObjectRecoveryETA = walk.active.seconds;
    details->queuedForSyncObjectRecoveryETA = queued.seconds;
    details->suspendedObjectRecoveryETA = walk.suspended.seconds;
    details->activeObjectsToSync = walk.active.objects;
    details->queuedObjectsToSync = queued.objects;
    details->suspendedObjectsToSync = walk.suspended.objects;
    details->bytesToSyncForActiveObjects = walk.active.bytes;
    details->bytesToSyncForQueuedObjects = queued.bytes;
    details->bytesToSyncForSuspendedObjects = walk.suspended.bytes;
    result->syncingObjectRecoveryDetails = details;
    return result;
}

}  // namespace

QueuedWork ReadQueuedWork(const std::string& resyncType) {
    const PexaQuilmUtil::QuilmUtil directory;
    QueuedWork queued;
    EntryWalk nodes(AllEntries(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES));
    while (nodes.Next()) {
        if (!nodes->IsHealthy()) {
            MainLog().Log(Welmo::LEVEL_INFO, "skipping unhealty entry: %1 from queued obj calculations",
                          PexaUuidToText(nodes->uuid));
            continue;
        }
        QuilmPayload<QuilmSlackSpaceResyncBytes> record;
        if (const KELM_ReturnStatus failure = record.Read(*nodes)) {
            MainLog().Log(Welmo::LEVEL_ERROR, "Failed ExprMsh_UmshSingleQuilmSlackSpaceResyncBytes %1",
                          KelmStatusToString(failure));
            queued.status = failure;
            continue;
        }
        for (uint32_t i = 0; i < record->numEntries; ++i) {
            const SlackSpaceResyncBytesPerIntent& work = record->entries[i];
            if (!resyncType.empty() && GetSyncReasonsFromComponentFlags(work.intent).front() != resyncType) continue;
            queued.objects += work.objectsToSync;
            queued.bytes += work.bytesToSync;
        }
    }
    if (const KELM_ReturnStatus status = nodes.GetStatus()) {
        queued.status = status;
        MainLog().Log(Welmo::LEVEL_ERROR, "Failed to find full object entry %1", KelmStatusToString(status));
    }
    return queued;
}

Ref<PexaSyncingObjectQueryResult> SyncingObjectsSummary::QuerySyncingPexaObjectsSummary(
    const Kor::Cluster::PexaSyncingObjectFilter* given) {
    const Filter filter(given);
    const PexaQuilmUtil::QuilmUtil directory;
    QueuedWork work;
    const auto readQueue = [&] {
        if (filter.Matches("queued")) work = ReadQueuedWork(filter.resyncType);
    };
    readQueue();  // read the queue first, because the walk below finds objects that leave it in the meantime
    Walk walk(filter);
    CheckObjectsWereRead(VisitQuilmObjects(false, [&](const QUILMEntryHeader& entry, const PexaDobmNode& root) {
        walk.Add(entry, root);
        return true;
    }));
    // If nothing was found, read the queue again, because an object may have returned to it during the walk.
    if (walk.objectCount + work.objects == 0) readQueue();

    if (filter.Matches("active")) {
        for (const auto& [uuid, group] : walk.groups) {
            WriteRates rates;
            if (ReadWriteRates(group.diskType, uuid, rates) != KELM_OK) continue;
            _bandwidth.UpdateDiskGroupResyncBandwidth(uuid, rates.total);
            if (rates.resync == 0 || rates.total == 0) {
                MainLog().Log(Welmo::LEVEL_INFO,
                              "Resync not started for this group %1 bytes left to sync. dgAvgTotalWriteBytesPerSec %2 "
                              "and dgAvgRecWriteBytesPerSec  :%3",
                              group.bytes, rates.total, rates.resync);
                continue;
            }
            walk.active.seconds = std::max(walk.active.seconds, static_cast<int64_t>(group.bytes / rates.resync));
        }
    }
    const ClusterBandwidth::Bandwidths bandwidths = _bandwidth.Smooth();
    const int64_t bandwidth = bandwidths.estimate;
    MainLog().Log(Welmo::LEVEL_INFO,
                  "resynceta: totalActiveBytesToSync: %1, totalActiveRecoveryETA: %2,totalActiveObjectsToSync: %3, "
                  "currentClusterBandwidth: %4",
                  walk.active.bytes, walk.active.seconds, walk.active.objects, bandwidths.average);
    Total queued{.objects = static_cast<int64_t>(work.objects), .bytes = static_cast<int64_t>(work.bytes)};
    if (filter.Matches("queued") && work.status == KELM_OK) {
        MainLog().Log(Welmo::LEVEL_INFO, "total queued bytes to sync : %1", queued.bytes);
    }
    if (bandwidth != 0) queued.seconds = queued.bytes / bandwidth;
    if (work.status != KELM_OK && walk.objectCount + queued.objects == 0) {
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(std::string("Failed to query the queued objects: ") +
                                                            KelmStatusToString(work.status));
    }
    if (bandwidth != 0) walk.suspended.seconds = walk.suspended.bytes / bandwidth;
    MainLog().Log(Welmo::LEVEL_INFO,
                  "resynceta: totalSuspendedBytesToSync: %1, totalSuspendedRecoveryETA: %2,clusterBandwidth: %3",
                  walk.suspended.bytes, walk.suspended.seconds, bandwidth);

    Ref<PexaSyncingObjectQueryResult> result = Describe(walk, queued);
    MainLog().Log(Welmo::LEVEL_INFO,
                  "resynceta: totalActiveObjectsToSync: %1, totalQueuedObjectsToSync: %2,totalSuspendedObjectsToSync: "
                  "%3, totalBytesToSync: %4, totalRecoveryETA: %5, clusterBandwidth: %6",
                  walk.active.objects, queued.objects, walk.suspended.objects, result->totalBytesToSync.GetValue(),
                  result->totalRecoveryETA.GetValue(), bandwidth);
    walk.topComponents.Write();
    return result;
}

}  // namespace PexaResync
