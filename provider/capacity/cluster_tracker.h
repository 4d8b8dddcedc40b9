// The capacity of the whole cluster, kept by the host that leads it.
#pragma once

#include "provider/capacity/entry_readers.h"
#include "provider/capacity/followed_cache.h"
#include "provider/capacity/publisher.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/delayed_work.h"

namespace PexaCapacity {

/// What the trackers of disk groups and of the storage pool differ in.
struct TwoTierCluster {
    using HostInfo = QuilmHostCapacityInfo;
    using Record = QuilmClusterCapacity;
    static constexpr QuilmEntryType kType = QUILM_TYPE_PEXA_CLUSTER_CAPACITY;
    static constexpr PublisherSettings kSettings{"clusterCapacityUpdateTimeout", "clusterCapacityUpdateThreshold",
                                                 "clusterCapacityUpdateAbsoluteValue"};
    static constexpr const char* kStart = "StartHostCapacitySubscription";
    static constexpr const char* kStop = "StopHostCapacitySubscription";
};
struct SingleTierCluster {
    using HostInfo = QuilmHostCapacitySingleTierInfo;
    using Record = QuilmClusterCapacitySingleTier;
    static constexpr QuilmEntryType kType = QUILM_TYPE_CLUSTER_CAPACITY_SINGLE_TIER;
    static constexpr PublisherSettings kSettings{"clusterCapacitySingleTierUpdateTimeout",
                                                 "clusterCapacitySingleTierUpdateThreshold",
                                                 "clusterCapacitySingleTierUpdateAbsoluteValue"};
    static constexpr const char* kStart = "StartHostCapacitySingleTierSubscription";
    static constexpr const char* kStop = "StopHostCapacitySingleTierSubscription";
};

/// While this host leads its cluster, it follows what each host publishes, and publishes the sum when that changes
/// enough. 60 s after it has begun, and after each change of the cluster's own entry, it compares that entry with the
/// sum. Whatever fails is made up for 60 s later.
template <class Kind>
class ClusterTracker : public CapacityPublisher<typename Kind::Record> {
public:
    using Record = typename Kind::Record;
    using HostRecord = typename Kind::HostInfo::Record;

    explicit ClusterTracker(const Welmo::Ref<Welmo::Service::Logger>& logger)
        : CapacityPublisher<Record>(Kind::kSettings, logger) {}

    /// Each event of QUILM_MASTER, with this host's uuid.
    void UponMasterUpdate(const EntryEvent& event, const PEXAUUID& self);
    /// Each event of a host's capacity entry, which it follows itself.
    void UponHostCapacityUpdate(const EntryEvent& event);
    /// Each event of a cluster's capacity entry, also of clusters that this host only uses.
    void UponClusterCapacityUpdate(const PEXAUUID& cluster);
    void Stop();

private:
    struct Cache {
        std::map<PEXAUUID, HostRecord> hosts{};
        Record total{};

        /// Null: the host publishes nothing any more.
        bool Set(const PEXAUUID& host, const std::optional<HostRecord>& capacity);
    };

    Record GetQuilmCapacityEntry() const override;
    void QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const Record& record) override;
    void UponPublishFailure() override;

    /// Answers whether that has changed.
    bool SetMaster(const PEXAUUID& cluster, bool isMaster);
    /// Asks who leads, and follows the answer.
    void CheckMaster(const PEXAUUID& cluster);
    /// A minute after the last of several changes. The kernel may hear of one a little after the directory.
    void CheckMasterLater(const PEXAUUID& cluster);
    void StartHostCapacitySubscription(const PEXAUUID& cluster);
    void StopHostCapacitySubscription();
    void RestoreCache(const PEXAUUID& cluster);
    void RemediateLater(const PEXAUUID& cluster, bool force);
    void RemediateOnTotalCapacityChange(const PEXAUUID& cluster, bool force);
    /// Whether the cluster's entry differs too much from the sum.
    bool IsEntryOutdated(const PEXAUUID& cluster) const;
    void CheckAndPublish(const PEXAUUID& cluster, bool force);
    void RepeatLater(const PEXAUUID& cluster);

    FollowedCache<Cache> _cache;
    EntrySubscription _subscription;
    std::atomic<bool> _isMaster{false};
    std::atomic<bool> _isComplete{false};  // the hosts' entries were read: the sum may be published
    Hostsvc::DelayedWork _remediation{60s};
    Hostsvc::DelayedWork _repeat{60s};
    mutable Welmo::System::MutexValue _clusterLock;
    PEXAUUID _cluster GUARDED_BY(_clusterLock){};  // the last one heard of
};

using ClusterCapacityTracker = ClusterTracker<TwoTierCluster>;
using ClusterCapacityTrackerSingleTier = ClusterTracker<SingleTierCluster>;

}  // namespace PexaCapacity
