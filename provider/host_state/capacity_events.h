// What clusters publish of their capacity and of their datastores' capability, and disks that come and go.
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

/// Follows every cluster that this host stores data for or uses, as soon as its directory is ready. The host agent
/// looks at the datastore again after each change; the kernel learns what the datastores of other clusters can do.
class CapacityEvents : public Component {
public:
    /// `areDisksRemoved` tells whether an operation that removes disks is under way, which sees to the cached storage
    /// information at its end.
    CapacityEvents(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                   const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                   const Welmo::Ref<PexaCapacity::Trackers>& capacity, const Welmo::Ref<DatastoreRefresh>& refresh,
                   std::function<bool()> areDisksRemoved, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _state(state),
          _capacity(capacity),
          _refresh(refresh),
          _areDisksRemoved(std::move(areDisksRemoved)),
          _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override {
        _isStopped = true;
        _look.Stop();
    }

    /// Each event of a disk of the host's first cluster, with this host's uuid. Called without a lock.
    void UponDiskEntry(const EntryEvent& event, const PEXAUUID& self);

private:
    static KELM_ReturnStatus QUILMClusterCapacityUpdate(void* self, const QUILMEntryHeader* entry, uint32_t type,
                                                        PEXAUUID cluster, KELM_ReturnStatus status);
    static KELM_ReturnStatus QUILMDatastoreCapabilityUpdate(void* self, const QUILMEntryHeader* entry, uint32_t type,
                                                            PEXAUUID cluster, KELM_ReturnStatus status);
    void PostDatatoreCapabilityUpdate(const PEXAUUID& cluster);
    /// False: there is nothing that the host agent should hear of.
    bool UpdateCapability(const PEXAUUID& cluster) REQUIRES(theProviderLock);
    void RepeatLater(const PEXAUUID& cluster);
    void PostCapacityUpdate(KELM_ReturnStatus status, const PEXAUUID& disk);
    // A new disk's numbers come a little later than the disk.
    static bool HasStatusEntry(const PEXAUUID& disk);
    void LookForStatusEntriesLater();
    void LookForStatusEntries();

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<DatastoreRefresh> _refresh;
    const std::function<bool()> _areDisksRemoved;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<bool> _isStopped{false};
    DelayedWork _look{1s};
    Welmo::System::MutexValue _newDisksLock;
    /// Those without a status entry, of any host, and until when that is worth waiting for.
    std::map<PEXAUUID, std::int64_t> _newDisks GUARDED_BY(_newDisksLock);
};

}  // namespace Hostsvc
