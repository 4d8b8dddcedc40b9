// What clusters publish of their capacity and of their datastores' capability.
#pragma once

#include <atomic>

#include "provider/capacity/trackers.h"
#include "provider/host_state/datastore_refresh.h"

namespace Hostsvc {

/// Follows every cluster that this host stores data for or uses, as soon as its directory is ready. The host agent
/// looks at the datastore again after each change; the kernel learns what the datastores of other clusters can do.
class CapacityEvents : public Component {
public:
    CapacityEvents(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                   const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                   const Welmo::Ref<PexaCapacity::Trackers>& capacity, const Welmo::Ref<DatastoreRefresh>& refresh,
                   const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _capacity(capacity), _refresh(refresh), _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override { _isStopped = true; }

private:
    static KELM_ReturnStatus QUILMClusterCapacityUpdate(void* self, const QUILMEntryHeader* entry, uint32_t type,
                                                        PEXAUUID cluster, KELM_ReturnStatus status);
    static KELM_ReturnStatus QUILMDatastoreCapabilityUpdate(void* self, const QUILMEntryHeader* entry, uint32_t type,
                                                            PEXAUUID cluster, KELM_ReturnStatus status);
    void PostDatatoreCapabilityUpdate(const PEXAUUID& cluster);
    /// False: there is nothing that the host agent should hear of.
    bool UpdateCapability(const PEXAUUID& cluster) REQUIRES(theProviderLock);
    void RepeatLater(const PEXAUUID& cluster);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<DatastoreRefresh> _refresh;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<bool> _isStopped{false};
};

}  // namespace Hostsvc
