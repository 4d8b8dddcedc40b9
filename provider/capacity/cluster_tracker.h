// Calculates the capacity of the whole cluster, and publishes it. Only the cluster's leader does this.
#pragma once

#include "provider/capacity/directory_cache.h"
#include "provider/capacity/entry_readers.h"
#include "provider/capacity/publisher.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/delayed_work.h"

namespace PexaCapacity {

/// These two structures contain all differences between the tracker for disk groups and the tracker for the storage
/// pool.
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

/// Publishes the capacity of the whole cluster while this host is the cluster's leader. Subscribes to the capacities
/// that all hosts publish, and writes their sum to the cluster directory when it has changed enough (see
/// CapacityPublisher).
///
/// The sum is always written 60 s after this host has become the leader. If the cluster's entry changes, it is compared
/// with the sum 60 s later, and written again if the difference is too large. After a failure, the tracker tries again
/// after 60 s.
template <class Kind>
class ClusterTracker : public CapacityPublisher<typename Kind::Record> {
public:
    using Record = typename Kind::Record;
    using HostRecord = typename Kind::HostInfo::Record;

    explicit ClusterTracker(const Welmo::Ref<Welmo::Service::Logger>& logger)
        : CapacityPublisher<Record>(Kind::kSettings, logger) {}

    /// Handles an event of the QUILM_MASTER entry, which names the cluster's leader. `self` is this host's uuid.
    void UponMasterUpdate(const EntryEvent& event, const PEXAUUID& self);
    /// Handles an event of a host's capacity entry. The tracker subscribes to these events itself.
    void UponHostCapacityUpdate(const EntryEvent& event);
    /// Handles a change of a cluster's capacity entry. Ignores clusters that this host only uses as a client.
    void UponClusterCapacityUpdate(const PEXAUUID& cluster);
    void Stop();

private:
    struct Cache {
        std::map<PEXAUUID, HostRecord> hosts{};
        Record total{};

        /// Stores the capacity that a host has published, and updates the total. A null `capacity` means that the host
        /// no longer publishes one, and removes the host. Returns false if the host to remove is unknown.
        bool Set(const PEXAUUID& host, const std::optional<HostRecord>& capacity);
    };

    Record GetQuilmCapacityEntry() const override;
    void QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const Record& record) override;
    void UponPublishFailure() override { RetryLater(); }
    /// Returns the cluster of which this host is a member, or a zero uuid if there is none.
    PEXAUUID GetCluster() const;

    /// Records whether this host is the leader. If this has changed, starts or ends the subscription to the hosts'
    /// capacities, and returns true.
    bool SetMaster(const PEXAUUID& cluster, bool isMaster);
    /// Asks the kernel whether this host is the leader, and starts or ends the subscription to the hosts' capacities
    /// accordingly. If the subscription already exists, reads all capacities again. Ignores the kernel's response if
    /// the host has moved to another cluster in the meantime.
    void CheckMaster();
    /// Calls CheckMaster() after 60 s. If a call is already scheduled, restarts the delay. The delay is necessary
    /// because the kernel may learn of a new leader slightly later than the directory.
    void CheckMasterLater();
    void StartHostCapacitySubscription(const PEXAUUID& cluster);
    void StopHostCapacitySubscription();
    void RestoreCache(const PEXAUUID& cluster);
    /// Calls RemediateOnTotalCapacityChange() after 60 s, unless a call is already scheduled.
    void RemediateLater(const PEXAUUID& cluster, bool force);
    /// Publishes the sum if `force` is true or the cluster's entry is outdated. Does nothing if this host isn't the
    /// leader.
    void RemediateOnTotalCapacityChange(const PEXAUUID& cluster, bool force);
    /// Returns true if the cluster's capacity entry is missing or damaged, or if its total raw capacity differs too
    /// much from the sum. If this host hasn't written the entry for 10 minutes, any difference is too much. Throws
    /// PexaCtlException if the entry can't be read.
    bool IsEntryOutdated(const PEXAUUID& cluster) const;
    void CheckAndPublish(const PEXAUUID& cluster, bool force);
    /// Calls CheckMaster() after 60 s, which also repeats everything that failed. Does nothing if a call is already
    /// scheduled.
    void RetryLater();

    DirectoryCache<Cache> _cache;
    EntrySubscription _subscription;
    std::atomic<bool> _isMaster{false};
    std::atomic<bool> _isComplete{false};  // true when the entries of all hosts have been read
    Hostsvc::DelayedWork _remediation{60s};
    Hostsvc::DelayedWork _retry{60s};
    mutable Welmo::System::MutexValue _clusterLock;
    PEXAUUID _cluster GUARDED_BY(_clusterLock){};  // zero while there is no subscription to QUILM_MASTER
};

using ClusterCapacityTracker = ClusterTracker<TwoTierCluster>;
using ClusterCapacityTrackerSingleTier = ClusterTracker<SingleTierCluster>;

}  // namespace PexaCapacity
