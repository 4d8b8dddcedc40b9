// Finds resynchronizing objects, and describes their components: how much data is missing, on which disks they are, and
// why they are resynchronizing.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "provider/directory/object_entries.h"
#include "provider/directory/quilm_util.h"
#include "types/kor/pexa/host/objects.h"

namespace PexaResync {

/// Returns true if the node isn't a component, or has no data to resynchronize.
bool SkippableComponent(const PexaDobmNode& node);
/// Returns "active" or "suspended".
const char* GetComponentSyncStatus(const PexaDobmNode& node);
/// Returns the reasons why a component with these flags is resynchronizing. The list is never empty.
std::vector<std::string> GetSyncReasonsFromComponentFlags(uint32_t flags);
/// Returns how many bytes a component still has to resynchronize. Some components have a placeholder in `bytesToSync`,
/// and their actual size in `alternativeSize`.
uint64_t GetBytesToSync(const PexaDobmNode& node);

/// Returns the object's components that are resynchronizing, in the order of its layout.
std::vector<const PexaDobmNode*> ListSyncingComponents(const PexaDobmNode& root);

/// The location of a component.
struct DiskContext {
    std::string hostUuid;
    std::string diskGroupUuid;  // for a disk in the storage pool, the disk's own uuid
    uint8_t diskType = 0;       // type of the disk's entry in the cluster's directory
};
/// Looks up disks in the cluster's directory, and caches the results. Meant for a single query.
class DiskContexts {
public:
    /// Returns null if the disk no longer exists or its entry can't be read.
    const DiskContext* QueryDiskContext(const PEXAUUID& disk);

private:
    std::map<PEXAUUID, DiskContext> _known;  // a result without a host means that the lookup has failed
};

/// Describes a component for API callers. `disk` is null if the component's host is unknown.
Welmo::Ref<Kor::Pexa::Host::PexaComponentSyncState> DescribeComponent(const PexaDobmNode& node, uint64_t bytesToSync,
                                                                      const DiskContext* disk);

/// Throws SystemError if `status` isn't KELM_OK, for example because the host is in no cluster. API callers wait until
/// no object is left to resynchronize, so an error must not look like an empty result.
void CheckObjectsWereRead(KELM_ReturnStatus status);

/// A query for a page of the resynchronizing objects, and its results. Omits objects that are known to be inaccessible.
/// Reports each component's `bytesToSync` as it is in the directory, even if it is a placeholder (see
/// GetBytesToSync()).
struct SyncingObjectPageQuery {
    int start = 0;
    int limit = 0;
    bool includeSummary = false;  // if false, the query stops after the page, and doesn't count all objects

    int syncingObjectCount = 0;
    int64_t totalBytesToSync = 0;  // this and the next field are set only if includeSummary is true
    int64_t maxRecoveryETA = 0;
    Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectSyncState>> objects{
        new Ardel::DataArray<Kor::Pexa::Host::PexaObjectSyncState>};
};
/// Runs the query on all objects of the host's first cluster. Throws SystemError if the cluster's directory can't be
/// read. Skips objects whose layout is damaged.
void QuerySyncingPexaObjects(SyncingObjectPageQuery& query);
/// Runs the query only on the objects with these uuids, and skips uuids without an object. Throws InvalidArgument if a
/// text isn't a valid UUID, and SystemError if the cluster's directory can't be read.
void QuerySyncingPexaObjectsByUuid(const std::vector<std::string>& uuids, SyncingObjectPageQuery& query);

}  // namespace PexaResync
