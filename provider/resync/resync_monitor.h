// Updates the kernel's resynchronization statistics while disks are being resynchronized.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace PexaResync {

/// Runs on hosts with a storage pool, if the feature's switch is on. Starts 120 s after the first refresh on such a
/// host, and waits until resynchronization writes to one of the host's disks. Then collects statistics every 300 s,
/// until there was nothing to resynchronize three times in a row. After that, or after an error, pauses for 5 s and
/// waits for the next resynchronization. If the host joins another cluster in the meantime, the monitor continues to
/// wait there.
class PexaHostResyncMonitor : public Hostsvc::Component {
public:
    PexaHostResyncMonitor(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                          const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    void RefreshLocked() override { RegisterResyncMonitor(); }
    void Stop() override;

private:
    void RegisterResyncMonitor();
    /// Subscribes to the directory entries that show which disks are resynchronizing. Does nothing while statistics are
    /// being collected.
    void RegisterQuilmEventsMonitor();
    void SubscribeToResyncMonitorEvents(EntrySubscription& subscription, uint8_t entryType, const PEXAUUID& cluster);
    void RegisterLater();
    void UnRegisterQuilmEventsMonitor();
    void HandleQuilmResyncEvents(uint8_t entryType, const EntryEvent& event);
    void MonitorResyncProgress();
    /// Collects the statistics once. Then schedules the next collection, or stops collecting if this one has failed.
    void Collect();
    /// Collects the statistics and writes them to the kernel. Returns false on failure. Sets `isActive` to true if a
    /// disk is resynchronizing data.
    bool CollectResyncEtaDiskStats(bool& isActive) const;
    void EndCollecting();

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Hostsvc::DelayedWork _registerFirst{120s};
    Hostsvc::DelayedWork _registerAgain{5s};
    Hostsvc::DelayedWork _next{300s};
    EntrySubscription _performanceTier;
    EntrySubscription _capacityTier;
    Welmo::System::MutexValue _lock;
    bool _isRegistered GUARDED_BY(_lock) = false;
    bool _hasStarted GUARDED_BY(_lock) = false;  // the initial delay of 120 s is over
    bool _isCollecting GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    int _idlePasses GUARDED_BY(_lock) = 0;
};

}  // namespace PexaResync
