// Keeps the kernel's statistics about synchronisation current while there is some.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace PexaResync {

/// For hosts whose disks stand alone, where its switch is on. From 120 s after the start it waits for a disk of this
/// host that is written to by synchronisation; then it collects statistics every 300 s, until three times in a row
/// there was nothing. After that, and after a failed pass, a failed subscription or one that the directory ended, it
/// waits again 5 s later; when the host joins a cluster, at once.
class PexaHostResyncMonitor : public Hostsvc::Component {
public:
    PexaHostResyncMonitor(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                          const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    void RefreshLocked() override { RegisterResyncMonitor(); }
    void Stop() override;

private:
    void RegisterResyncMonitor();
    /// Waits for disks that synchronise. Does nothing while it collects.
    void RegisterQuilmEventsMonitor();
    void RegisterLater();
    void UnRegisterQuilmEventsMonitor();
    void HandleQuilmResyncEvents(uint8_t entryType, const EntryEvent& event);
    void MonitorResyncProgress();
    /// One pass, and what comes after it.
    void Collect();
    /// False: it failed. `isActive`: a disk has something to do.
    bool CollectResyncEtaDiskStats(bool& isActive) const;
    void EndCollecting();

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Hostsvc::DelayedWork _begin{120s};
    Hostsvc::DelayedWork _again{5s};
    Hostsvc::DelayedWork _next{300s};
    EntrySubscription _performanceTier;
    EntrySubscription _capacityTier;
    Welmo::System::MutexValue _lock;
    bool _isRegistered GUARDED_BY(_lock) = false;
    bool _isWaiting GUARDED_BY(_lock) = false;  // or collecting: its first 120 s are over
    bool _isCollecting GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    int _idlePasses GUARDED_BY(_lock) = 0;
};

}  // namespace PexaResync
