#pragma once

#include <array>

#include "provider/capacity/trackers.h"
#include "provider/directory/entry_subscription.h"
#include "provider/disks/disk_decommission.h"
#include "provider/host_state/announcements.h"
#include "provider/host_state/capacity_events.h"
#include "provider/host_state/host_state.h"
#include "provider/monitors/datastore_capability.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Subscribes to the directory of the host's cluster, and passes each event to the components that handle it.
///
/// Subscriptions exist on data nodes while the product is enabled. This host's own objects are included only if the
/// cluster had a witness node at the last refresh. If the directory ends a subscription, it is renewed immediately. If
/// subscribing fails, for example because the directory is unavailable, it is tried again every 30 s.
///
/// Events arrive on the directory's queue. Functions that handle them must not take the provider lock.
class DirectorySubscriptions : public Component {
public:
    /// Functions of other components that handle events. They are called on the directory's queue.
    struct Handlers {
        EntrySubscription::Callback nodeDecommission;  // receives the decommissioning entries of all hosts
        std::function<void()> clusterShape;            // called when the active nodes or fault domains may have changed
        EntrySubscription::Callback localObject;       // receives the entries of objects that this host owns
    };

    DirectorySubscriptions(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                           const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                           const Welmo::Ref<DiskDecommission>& decommissioning,
                           const Welmo::Ref<Announcements>& announcements,
                           const Welmo::Ref<CapacityEvents>& capacityEvents,
                           const Welmo::Ref<PexaCapacity::Trackers>& capacity,
                           const Welmo::Ref<PexaDatastoreCapability::DatastoreCapabilityHelper>& capability,
                           Handlers handlers, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _decommissioning(decommissioning),
          _announcements(announcements),
          _capacityEvents(capacityEvents),
          _capacity(capacity),
          _capability(capability),
          _handlers(std::move(handlers)),
          _logger(logger) {}

    /// Subscribes if the product is enabled, and ends all subscriptions if it is disabled.
    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Creates the subscriptions that don't exist yet. If one of them fails, calls RefreshLocked() after 30 s.
    void RegisterQuilmCallbacks() REQUIRES(theProviderLock);
    /// Ends all subscriptions.
    void UnregisterQuilmCallbacks();

private:
    using Self = DirectorySubscriptions;
    /// Selects the capacity trackers that receive an event. One of them tracks this host's disk groups, the other its
    /// storage pool.
    enum class Trackers { None, DiskGroups, StoragePool, Both };
    /// Describes the subscription to one type of directory entries.
    struct Row {
        uint8_t entryType;
        bool onlyOwned;
        const char* entries;  // the description of these entries in log messages
        const char* name;     // the operation id of log messages about an event, if the thread has none yet
        Trackers trackers;    // receive events about this host, before `handler` is called
        void (Self::*handler)(const EntryEvent& event) = nullptr;
    };
    static constexpr std::size_t kRowCount = 16;
    static const std::array<Row, kRowCount> kRows;

    /// Returns this host's uuid, which is read before the first event can arrive.
    PEXAUUID GetSelf() const;
    /// Calls RefreshLocked() after the delay of `when`. RefreshLocked() also checks whether the product is still
    /// enabled.
    void Resubscribe(DelayedWork& when);
    /// Returns false if a subscription failed.
    bool Subscribe();
    void Handle(const Row& row, const EntryEvent& event);
    void UponMembership(const EntryEvent& event);
    void UponNode(const EntryEvent& event);
    void UponHostname(const EntryEvent& event);
    void UponDisk(const EntryEvent& event);
    void UponDiskDecommission(const EntryEvent& event);
    void UponNodeDecommission(const EntryEvent& event);
    void UponFaultDomain(const EntryEvent& event);
    void UponLocalObject(const EntryEvent& event);
    void UponMaster(const EntryEvent& event);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DiskDecommission> _decommissioning;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<CapacityEvents> _capacityEvents;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<PexaDatastoreCapability::DatastoreCapabilityHelper> _capability;
    const Handlers _handlers;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::array<EntrySubscription, kRowCount> _subscriptions;  // one for each row of kRows
    DelayedWork _resubscribe{0s};
    DelayedWork _resubscribeLater{30s};
    mutable Welmo::System::MutexValue _selfLock;
    PEXAUUID _self GUARDED_BY(_selfLock){};
};

}  // namespace Hostsvc
