// Follows the cluster's directory, and hands its events to whom they concern.
#pragma once

#include <map>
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

/// While the product is enabled, a data node follows its first cluster. What has ended is subscribed again at once, and
/// what can't be, because the cluster's directory is away or for any other reason, after 30 s. Events arrive on the
/// directory's queue; nothing here takes the provider lock there.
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
    /// After the delay of this work: the host may not be a member any more.
    void SubscribeAgain(DelayedWork& when);
    /// False: something could not be subscribed.
    bool Subscribe();
    void UponDiskEntry(const QUILMEntryHeader* entry, const PEXAUUID& cluster, KELM_ReturnStatus status);
    void PostCapacityUpdate(KELM_ReturnStatus status, const PEXAUUID& disk);
    // A new disk's numbers come a little later than the disk.
    static bool HasStatusEntry(const PEXAUUID& disk);
    void LookForStatusEntriesLater();
    void LookForStatusEntries();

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
    DelayedWork _atOnce{0};
    DelayedWork _again{30};
    DelayedWork _look{1};
    Welmo::System::MutexValue _newDisksLock;
    /// Those without a status entry, of any host, and until when that is worth waiting for.
    std::map<PEXAUUID, std::int64_t> _newDisks GUARDED_BY(_newDisksLock);
    mutable Welmo::System::MutexValue _selfLock;
    PEXAUUID _self GUARDED_BY(_selfLock){};
};

}  // namespace Hostsvc
