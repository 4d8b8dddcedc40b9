// Follows the cluster's directory, and hands its events to whom they concern.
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

/// While the product is enabled, a data node follows its first cluster, and its own objects where that is stretched
/// since the last refresh. What has ended is subscribed again at once, and what can't be, because the cluster's
/// directory is away or for any other reason, after 30 s. Events arrive on the directory's queue; nothing here takes
/// the provider lock there.
class DirectorySubscriptions : public Component {
public:
    /// What follows an event elsewhere, on the directory's queue.
    struct Followers {
        EntrySubscription::Callback nodeDecommission;  // of any host
        std::function<void()> clusterShape;            // nodes and fault domains in service may be others
        EntrySubscription::Callback localObject;       // that this host owns
    };

    DirectorySubscriptions(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                           const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                           const Welmo::Ref<DiskDecommission>& decommissioning,
                           const Welmo::Ref<Announcements>& announcements,
                           const Welmo::Ref<CapacityEvents>& capacityEvents,
                           const Welmo::Ref<PexaCapacity::Trackers>& capacity,
                           const Welmo::Ref<PexaDatastoreCapability::DatastoreCapabilityHelper>& capability,
                           Followers followers, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _decommissioning(decommissioning),
          _announcements(announcements),
          _capacityEvents(capacityEvents),
          _capacity(capacity),
          _capability(capability),
          _followers(std::move(followers)),
          _logger(logger) {}

    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Subscribes what isn't followed yet, unless the product is disabled.
    void RegisterQuilmCallbacks() REQUIRES(theProviderLock);
    void UnregisterQuilmCallbacks();

private:
    using Self = DirectorySubscriptions;
    /// Of this host's capacity.
    enum class Trackers { None, DiskGroups, StoragePool, Both };
    struct Row {
        uint8_t entryType;
        bool ofThisHost;
        const char* entries;  // in the log
        const char* name;     // under which its events are handled when no other operation id is set
        Trackers trackers;    // these hear of this host's entries first
        void (Self::*follow)(const EntryEvent& event) = nullptr;
    };
    static constexpr std::size_t kRowCount = 16;
    static const std::array<Row, kRowCount> kRows;

    /// This host's uuid, as it was known before the first event.
    PEXAUUID GetSelf() const;
    /// After the delay of this work: the host may not be a member any more.
    void SubscribeAgain(DelayedWork& when);
    /// False: something could not be subscribed.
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
    const Followers _followers;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::array<EntrySubscription, kRowCount> _subscriptions;  // one for each row
    DelayedWork _atOnce{0s};
    DelayedWork _again{30s};
    mutable Welmo::System::MutexValue _selfLock;
    PEXAUUID _self GUARDED_BY(_selfLock){};
};

}  // namespace Hostsvc
