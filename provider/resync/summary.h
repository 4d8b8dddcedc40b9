// How much is left to synchronise in the cluster, and how long that takes.
#pragma once

#include "platform/directory/kernel_status_codes.h"
#include "provider/resync/bandwidth.h"
#include "provider/util/component.h"
#include "types/kor/cluster/objects.h"
#include "types/kor/pexa/host/objects.h"

namespace PexaResync {

class SyncingObjectsSummary : public Hostsvc::Component {
public:
    /// Totals, estimates, and a page of at most 200 objects. The filter may be null. Throws InvalidArgument for a page
    /// that there can't be, SystemError when the objects can't be read. A queue that can't be is missing in the totals,
    /// and a SystemError too where nothing else is left.
    Welmo::Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> QuerySyncingPexaObjectsSummary(
        const Kor::Cluster::PexaSyncingObjectFilter* filter);

private:
    ClusterBandwidth _bandwidth;
};

/// What hosts have queued and not begun, summed over the cluster.
struct QueuedWork {
    uint64_t objects = 0;
    uint64_t bytes = 0;
    KELM_ReturnStatus status = KELM_OK;  // why something is missing
};
/// Of one kind, or all for an empty text. An entry that can't be read costs only itself. The queue of a host that has
/// died doesn't count.
QueuedWork ReadQueuedWork(const std::string& resyncType);

}  // namespace PexaResync
