// Objects that resynchronise: which of their components have data to catch up with, where these lie, and why.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "provider/directory/object_entries.h"
#include "provider/directory/quilm_util.h"
#include "types/kor/pexa/host/objects.h"

namespace PexaResync {

/// A component that has nothing to synchronise.
bool SkippableComponent(const PexaDobmNode& node);
/// "active" or "suspended".
const char* GetComponentSyncStatus(const PexaDobmNode& node);
/// Why a component with these flags synchronises: never empty.
std::vector<std::string> GetSyncReasonsFromComponentFlags(uint32_t flags);
/// Some components name the size of what is to be read instead of what is to be written.
uint64_t GetBytesToSync(const PexaDobmNode& node);

/// The components that synchronise, in the order of the layout.
std::vector<const PexaDobmNode*> ListSyncingComponents(const PexaDobmNode& root);

/// Where a component lies.
struct DiskContext {
    std::string hostUuid;
    std::string diskGroupUuid;  // the disk's own for one that stands alone
    uint8_t diskType = 0;       // of the entry that publishes it
};
/// Disks, each looked up once. For one query.
class DiskContexts {
public:
    /// Null for a disk that has gone, or can't be read.
    const DiskContext* QueryDiskContext(const PEXAUUID& disk);

private:
    std::map<PEXAUUID, DiskContext> _known;  // without a host: looked up in vain
};

/// Without a disk, nobody knows the component's host.
Welmo::Ref<Kor::Pexa::Host::PexaComponentSyncState> DescribeComponent(const PexaDobmNode& node, uint64_t bytesToSync,
                                                                      const DiskContext* disk);

/// Who waits until nothing is left to synchronise acts on it: throws SystemError when the objects could not be read, as
/// on a host in no cluster.
void CheckObjectsWereRead(KELM_ReturnStatus status);

/// A page of the syncing objects that aren't known to be out of reach, and their totals.
struct SyncingObjectPageQuery {
    int start = 0;
    int limit = 0;
    bool includeSummary = false;  // count all: without it, the query ends with the page

    int syncingObjectCount = 0;
    int64_t totalBytesToSync = 0;  // both only with includeSummary
    int64_t maxRecoveryETA = 0;
    Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectSyncState>> objects{
        new Ardel::DataArray<Kor::Pexa::Host::PexaObjectSyncState>};
};
/// Throw SystemError when the directory can't be read. An object whose layout is damaged is passed over.
void QuerySyncingPexaObjects(SyncingObjectPageQuery& query);
/// Of these objects. Throws InvalidArgument for a text that is no uuid; one without an object is passed over.
void QuerySyncingPexaObjectsByUuid(const std::vector<std::string>& uuids, SyncingObjectPageQuery& query);

}  // namespace PexaResync
