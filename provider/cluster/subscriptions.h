// Follows the cluster's directory, and hands its events to whom they concern.
#pragma once

#include <memory>
#include <vector>

#include "provider/capacity/trackers.h"
#include "provider/directory/entry_subscription.h"
#include "provider/disks/disk_decommission.h"
#include "provider/host_state/announcements.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_state/host_state.h"
#include "provider/monitors/datastore_capability.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// While the product is enabled, a data node follows its first cluster. What can't be subscribed, or ended because the
/// cluster's directory went away, is tried again after 30 s. Events arrive on the directory's queue; nothing here takes
/// the provider lock there.
class DirectorySubscriptions : public Component {
public:
    /// What follows an event elsewhere, on the directory's queue.
    using EntryEvent = std::function<void(const QUILMEntryHeader* entry, KELM_ReturnStatus status)>;
    struct Followers {
        EntryEvent nodeDecommission;         // of any host
        std::function<void()> clusterShape;  // nodes and fault domains in service may be others
        EntryEvent localObject;              // that this host owns
    };

    DirectorySubscriptions(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                           const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                           const Welmo::Ref<DiskDecommission>& decommissioning,
                           const Welmo::Ref<Announcements>& announcements,
                           const Welmo::Ref<DatastoreRefresh>& datastoreRefresh,
                           const Welmo::Ref<PexaCapacity::Trackers>& capacity,
                           const Welmo::Ref<PexaDatastoreCapability::DatastoreCapabilityHelper>& capability,
                           const Followers& followers, const Welmo::Ref<Welmo::Service::Logger>& logger);

    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Subscribes what isn't followed yet, unless the product is disabled.
    void RegisterQuilmCallbacks() REQUIRES(theProviderLock);
    void UnregisterQuilmCallbacks();

private:
    using Event = EntrySubscription::Callback;

    struct Row {
        uint8_t entryType;
        bool ofThisHost;
        const char* failure;
        Event event;
        EntrySubscription subscription{};
    };

    void AddRow(uint8_t entryType, bool ofThisHost, const char* failure, Event event);
    /// This host's uuid, as it was known before the first event.
    PEXAUUID GetSelf() const;
    void SubscribeLater();
    /// False: something could not be subscribed.
    bool Subscribe();
    void UponDiskEntry(const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status);
    void PostCapacityUpdate(KELM_ReturnStatus status, const PEXAUUID& disk);
    /// A new disk's numbers come a little later than the disk.
    void WaitForDiskStatusEntry(const PEXAUUID& disk);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DiskDecommission> _decommissioning;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<PexaDatastoreCapability::DatastoreCapabilityHelper> _capability;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::vector<std::unique_ptr<Row>> _rows;  // complete after the constructor
    DelayedWork _again{30};
    mutable Welmo::System::MutexValue _selfLock;
    PEXAUUID _self GUARDED_BY(_selfLock){};
};

}  // namespace Hostsvc
