// Calculates how much data is left to resynchronize in the cluster, and estimates how long this will take.
#pragma once

#include "platform/directory/kernel_status_codes.h"
#include "provider/resync/bandwidth.h"
#include "provider/util/component.h"
#include "types/kor/cluster/objects.h"
#include "types/kor/pexa/host/objects.h"

namespace PexaResync {

class SyncingObjectsSummary : public Hostsvc::Component {
public:
    /// Returns totals, time estimates and a page of at most 200 objects. `filter` may be null. Throws InvalidArgument
    /// if the filter requests an invalid page, and SystemError if the objects can't be read. If only the queued work
    /// can't be read, the totals don't include it. However, if the total number of objects would be 0 without it,
    /// throws SystemError, because callers would conclude that nothing is left to resynchronize.
    Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> QuerySyncingPexaObjectsSummary(
        const Kor::Cluster::PexaSyncingObjectFilter* filter);

private:
    ClusterBandwidth _bandwidth;
};

/// The resynchronization work that the cluster's hosts have queued but not started.
struct QueuedWork {
    uint64_t objects = 0;
    uint64_t bytes = 0;
    KELM_ReturnStatus status = KELM_OK;  // the error, if something could not be read
};
/// Returns the queued work whose reason is `resyncType`, for example "repair", or all queued work if `resyncType` is
/// empty. Skips entries that can't be read, and the queues of hosts that have died.
QueuedWork ReadQueuedWork(const std::string& resyncType);

}  // namespace PexaResync
