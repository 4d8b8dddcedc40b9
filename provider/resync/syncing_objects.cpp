/*
 * Finds the objects in the cluster's directory that still have components to synchronize, and
 * fills the caller's query struct with their number, optional totals and one page of descriptions.
 * Both query functions hand the objects they read to a PageBuilder, whose return value decides
 * whether reading goes on. It looks up the disks' hosts through a cache that lives as long as the
 * query. Counters are added to and not reset here, so callers should pass a fresh struct.
 */
#include "provider/resync/syncing_objects.h"

#include <algorithm>
#include <array>

#include "platform/directory/quilm.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_entries.h"
#include "provider/directory/object_state.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace PexaResync {

using Kor::Pexa::Host::PexaComponentSyncState;
using Kor::Pexa::Host::PexaObjectSyncState;
using Welmo::Ref;

// A node counts only if it is a component, is in one of the two syncing states and has bytes left.
// A syncing node with 0 bytes is skipped, so an object with nothing but such nodes isn't reported.
bool SkippableComponent(const PexaDobmNode& node) {
    return (node.type != DOBM_NODE_COMPONENT && node.type != DOBM_NODE_EXTRA_COMPONENT) ||
           (node.state != DOBM_COMPONENT_SYNCING && node.state != DOBM_COMPONENT_SYNCING_AGAIN) ||
           node.bytesToSync == 0;
}

const char* GetComponentSyncStatus(const PexaDobmNode& node) {
    const auto& indicators = node.suspended.values;
    return indicators[0] == 0 && indicators[1] == 0 ? "active" : "suspended";
}

// Returns the reasons in table order and never an empty list. For example, 0x00030000 gives
// "repair" and "evacuate", and 0x00090000 gives "repair" twice, because two bits share that name.
std::vector<std::string> GetSyncReasonsFromComponentFlags(uint32_t flags) {
    constexpr uint32_t kNotHandled = 0x463f0000;
    constexpr std::array<std::pair<uint32_t, const char*>, 9> kReasons = {{{0x00010000, "repair"},
                                                                           {0x00020000, "evacuate"},
                                                                           {0x00040000, "rebalance"},
                                                                           {0x00080000, "repair"},
                                                                           {0x00100000, "reconfigure"},
                                                                           {0x00200000, "dying_evacuate"},
                                                                           {0x01000000, "stale"},
                                                                           {0x04000000, "merge_concat"},
                                                                           {0x40000000, "object_format_change"}}};
    std::vector<std::string> reasons;
    for (const auto& [bit, reason] : kReasons) {
        if ((flags & bit) != 0) reasons.emplace_back(reason);
    }
    if (!reasons.empty()) return reasons;
    MainLog().Log(Welmo::LEVEL_ERROR, "No resyc reason found from PexaSyncReason values with component flag : %1",
                  flags);
    // None of the table's bits is set at this point, so 0x02000000 is the one bit of the mask that
    // can still match.
    if ((flags & kNotHandled) != 0) {
        MainLog().Log(Welmo::LEVEL_ERROR, "FIXME: Component flags(%1) are not handled properly!", flags);
    }
    return {"stale"};
}

// The size 512 is replaced by alternativeSize only if the flag is set too. Without the flag, 512
// is taken literally, and with it, a size such as 1024 is still returned unchanged.
uint64_t GetBytesToSync(const PexaDobmNode& node) {
    constexpr uint32_t kHasAlternativeSize = 0x8000;
    constexpr uint64_t kPlaceholder = 512;
    const bool isPlaceholder = (node.componentFlags & kHasAlternativeSize) != 0 && node.bytesToSync == kPlaceholder;
    return isPlaceholder ? node.alternativeSize : node.bytesToSync;
}

// The result points to the visited nodes, so it must not outlive the tree under `root`.
std::vector<const PexaDobmNode*> ListSyncingComponents(const PexaDobmNode& root) {
    std::vector<const PexaDobmNode*> components;
    VisitNodes(root, [&](const PexaDobmNode& node) {
        if (!SkippableComponent(node)) components.push_back(&node);
    });
    return components;
}

const DiskContext* DiskContexts::QueryDiskContext(const PEXAUUID& disk) {
    // The cache entry is created before the lookup, so failures are remembered too: an empty
    // hostUuid marks them. Ten components on an unknown disk cause one search and one warning.
    const auto [known, isNew] = _known.try_emplace(disk);
    DiskContext& context = known->second;
    if (!isNew) return context.hostUuid.empty() ? nullptr : &context;
    QuilmQuery query{};
    query.uuid = disk;
    query.flags = 0x19;
    QUILMEntryHeader header;
    // Starts with the first match and then moves on to the next ones, because entries of other
    // types can have the same UUID. Any status but KELM_OK ends the search.
    for (int next = 0; QUILM_FindEntry(&query, next, &header, sizeof header) == KELM_OK; next = 1) {
        context.diskType = header.Type();
        if (context.diskType == QUILM_TYPE_DISK) {
            QuilmFullEntry entry;
            QuilmPayload<QuilmDiskEntry> record;
            if (const KELM_ReturnStatus status =
                    QUILM_FindFullEntryByHeader(&header, 0, &exprDefaultAlloc, 1, entry.Out())) {
                MainLog().Log(Welmo::LEVEL_ERROR, "resynceta: Failed to find full object entry %1",
                              KelmStatusToString(status));
                break;
            }
            if (const KELM_ReturnStatus status = record.Read(*entry)) {
                MainLog().Log(Welmo::LEVEL_ERROR, "resynceta: Failed to unmarshal full disk entry %1",
                              KelmStatusToString(status));
                break;
            }
            // A disk entry names its group only in its payload, hence the second read. For the two
            // tier types below, the disk's own UUID serves as the group.
            context.diskGroupUuid = PexaUuidToText(record->ssdUuid);
        } else if (context.diskType == QUILM_TYPE_DISK_CAPACITY_TIER || context.diskType == QUILM_TYPE_DISK_PERF_TIER) {
            context.diskGroupUuid = PexaUuidToText(disk);
        } else {
            continue;
        }
        // Must stay the last field to be set. The breaks above leave it empty, which later calls
        // recognize as a failed lookup even though diskType is already filled in.
        context.hostUuid = PexaUuidToText(header.owner);
        return &context;
    }
    MainLog().Log(Welmo::LEVEL_WARNING, "resynceta error with QueryDiskContext diskId: %1", PexaUuidToText(disk));
    return nullptr;
}

// `disk` may be null, which leaves the host empty but still reports the component. The estimate
// and the reasons are filled in only if the node says that it has them.
Ref<PexaComponentSyncState> DescribeComponent(const PexaDobmNode& node, uint64_t bytesToSync, const DiskContext* disk) {
    Ref<PexaComponentSyncState> state(new PexaComponentSyncState);
    state->uuid = PexaUuidToText(node.uuid);
    state->diskUuid = PexaUuidToText(node.diskUuid);
    state->hostUuid = disk != nullptr ? disk->hostUuid : "";
    state->bytesToSync = static_cast<long>(bytesToSync);
    if (node.recoveryETAPresent) state->recoveryETA = static_cast<long>(node.recoveryETA);
    if (node.componentFlagsPresent) {
        for (const std::string& reason : GetSyncReasonsFromComponentFlags(node.componentFlags)) {
            state->GetReasons()->push_back(reason);
        }
    }
    return state;
}

void CheckObjectsWereRead(KELM_ReturnStatus status) {
    if (status == KELM_OK) return;
    const char* reason = status == KELM_SHUTTING_DOWN ? "the host is in no cluster" : KelmStatusToString(status);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(std::string("Failed to query syncing objects: ") + reason);
}

namespace {

/// Adds objects to the result of a query.
class PageBuilder {
public:
    explicit PageBuilder(SyncingObjectPageQuery& query) : _query(query) {}

    // Returns false if the query needs no more objects.
    bool Add(const QUILMEntryHeader& entry, const PexaDobmNode& root) {
        const std::vector<const PexaDobmNode*> components = ListSyncingComponents(root);
        // Returning true skips this object and keeps the search going. Reachability is checked
        // last, so only for objects that have something to synchronize.
        if (components.empty() || !MayBeReached(entry.uuid)) return true;
        if (_query.includeSummary) {
            for (const PexaDobmNode* node : components) {
                _query.totalBytesToSync += static_cast<int64_t>(node->bytesToSync);
                _query.maxRecoveryETA = std::max(_query.maxRecoveryETA, int64_t{node->recoveryETA});
            }
        }
        // Must be computed before the increment, while the count is still this object's zero-based
        // position. With start = 1, the first object has position 0 and is left out, and the
        // second is on the page.
        const bool isOnPage = _query.syncingObjectCount >= _query.start && !IsFull();
        ++_query.syncingObjectCount;
        if (isOnPage) _query.objects->push_back(Describe(entry.uuid, components));
        // Totals need every object, so with a summary the search continues past the page.
        // Otherwise syncingObjectCount covers only the objects up to the end of the page.
        return _query.includeSummary || !IsFull();
    }

private:
    bool IsFull() const { return static_cast<int64_t>(_query.objects->size()) >= _query.limit; }

    Ref<PexaObjectSyncState> Describe(const PEXAUUID& uuid, const std::vector<const PexaDobmNode*>& components) {
        Ref<PexaObjectSyncState> object(new PexaObjectSyncState);
        object->uuid = PexaUuidToText(uuid);
        for (const PexaDobmNode* node : components) {
            object->GetComponents()->push_back(
                DescribeComponent(*node, node->bytesToSync, _disks.QueryDiskContext(node->diskUuid)));
        }
        return object;
    }

    SyncingObjectPageQuery& _query;
    DiskContexts _disks;
};

}  // namespace

void QuerySyncingPexaObjects(SyncingObjectPageQuery& query) {
    PageBuilder page(query);
    CheckObjectsWereRead(VisitQuilmObjects(
        false, [&](const QUILMEntryHeader& entry, const PexaDobmNode& root) { return page.Add(entry, root); }));
}

void QuerySyncingPexaObjectsByUuid(const std::vector<std::string>& uuids, SyncingObjectPageQuery& query) {
    std::vector<PEXAUUID> objects(uuids.size());
    // Parses all UUIDs before the first read, so an invalid one throws before anything has been
    // added to the query.
    for (std::size_t i = 0; i < uuids.size(); ++i) {
        if (!PexaUuidFromText(uuids[i], objects[i])) Ardel::ThrowInvalidArgument("uuid: " + uuids[i]);
    }
    PageBuilder page(query);
    bool isIncomplete = true;
    for (std::size_t i = 0; i < uuids.size() && isIncomplete; ++i) {
        const KELM_ReturnStatus status = VisitQuilmObject(objects[i], [&](const auto& entry, const PexaDobmNode& root) {
            // Stores the answer as well as returning it, because a full page must also end the
            // loop over the remaining UUIDs.
            return isIncomplete = page.Add(entry, root);
        });
        // An object that doesn't exist has nothing left to synchronize, so it is passed over and
        // not treated as an error.
        if (status == KELM_OK || status == KELM_NOT_FOUND) continue;
        if (status == KELM_SHUTTING_DOWN) CheckObjectsWereRead(status);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("Failed to query object: " + uuids[i] +
                                                            ", status: " + KelmStatusToString(status));
    }
}

}  // namespace PexaResync
