// Owns all capacity trackers. Every data node runs the trackers for disk groups and those for the storage pool. The
// trackers of the architecture that isn't used publish zeros.
#pragma once

#include "provider/capacity/cluster_tracker.h"
#include "provider/capacity/host_tracker.h"
#include "provider/capacity/single_tier_tracker.h"
#include "provider/util/component.h"

namespace PexaCapacity {

class Trackers : public Hostsvc::Component {
public:
    explicit Trackers(const Welmo::Ref<Welmo::Service::Logger>& logger)
        : host(new HostCapacityTracker(logger)),
          hostSingleTier(new HostCapacityTrackerSingleTier(logger)),
          cluster(new ClusterCapacityTracker(logger)),
          clusterSingleTier(new ClusterCapacityTrackerSingleTier(logger)) {}

    void StartLocked() override { host->StartStatistics(); }
    void Stop() override {
        host->Stop();
        hostSingleTier->Stop();
        cluster->Stop();
        clusterSingleTier->Stop();
    }

    const Welmo::Ref<HostCapacityTracker> host;
    const Welmo::Ref<HostCapacityTrackerSingleTier> hostSingleTier;
    const Welmo::Ref<ClusterCapacityTracker> cluster;
    const Welmo::Ref<ClusterCapacityTrackerSingleTier> clusterSingleTier;
};

}  // namespace PexaCapacity
