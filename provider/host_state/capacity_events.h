#pragma once

#include <atomic>
#include <functional>
#include <map>

#include "provider/capacity/trackers.h"
#include "provider/directory/entry_subscription.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Handles capacity changes, new and removed disks, and changes to the features that datastores support.
///
/// Subscribes to the directory of each cluster that this host belongs to or uses, as soon as the directory is ready.
/// After each change, the host agent refreshes its information about the datastore. The kernel is notified of the
/// features that the datastores of other clusters support.
class CapacityEvents : public Component {
public:
    /// `isRemovingDisks` returns true while an operation removes disks from use. Such an operation updates the cached
    /// storage information itself when it ends.
    CapacityEvents(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                   const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                   const Welmo::Ref<PexaCapacity::Trackers>& capacity, const Welmo::Ref<DatastoreRefresh>& refresh,
                   std::function<bool()> isRemovingDisks, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _capacity(capacity),
          _refresh(refresh),
          _isRemovingDisks(std::move(isRemovingDisks)),
          _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override {
        _isStopped = true;
        _statusEntryCheck.Stop();
    }

    /// Handles an event of a disk's entry in the host's first cluster. `self` is the uuid of this host. Don't hold a
    /// lock during this call.
    void UponDiskEntry(const EntryEvent& event, const PEXAUUID& self);

private:
    static KELM_ReturnStatus QUILMClusterCapacityUpdate(void* self, const QUILMEntryHeader* entry, uint32_t type,
                                                        PEXAUUID cluster, KELM_ReturnStatus status);
    static KELM_ReturnStatus QUILMDatastoreCapabilityUpdate(void* self, const QUILMEntryHeader* entry, uint32_t type,
                                                            PEXAUUID cluster, KELM_ReturnStatus status);
    void PostDatatoreCapabilityUpdate(const PEXAUUID& cluster);
    /// Tells the kernel which features the datastore of another cluster supports. Does nothing for the host's own
    /// cluster. Returns false if the host agent needn't refresh its datastore information.
    bool UpdateCapability(const PEXAUUID& cluster) REQUIRES(theProviderLock);
    void RetryLater(const PEXAUUID& cluster);
    void PostCapacityUpdate(KELM_ReturnStatus status, const PEXAUUID& disk);
    // The directory entry with a new disk's capacity appears a little later than the disk's own entry. The next three
    // functions wait for it.
    static bool HasStatusEntry(const PEXAUUID& disk);
    void LookForStatusEntriesLater();
    void LookForStatusEntries();

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<DatastoreRefresh> _refresh;
    const std::function<bool()> _isRemovingDisks;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<bool> _isStopped{false};
    DelayedWork _statusEntryCheck{1s};
    Welmo::System::MutexValue _newDisksLock;
    /// New disks, of any host, whose status entries are still missing. Maps each disk to the time when the wait for its
    /// entry ends, in microseconds of the monotonic clock.
    std::map<PEXAUUID, std::int64_t> _newDisks GUARDED_BY(_newDisksLock);
};

}  // namespace Hostsvc
