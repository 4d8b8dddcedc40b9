#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Deletes the directory entries of hosts that have left the cluster.
class StaleEntries : public Component {
public:
    StaleEntries(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                 const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _logger(logger) {}

    /// Schedules a cleanup in 120 s, if cleanups are enabled on this host. Only the directory's master deletes entries;
    /// on other hosts the cleanup does nothing. If a cleanup is already scheduled or running, exactly one more follows
    /// it, no matter how often this function is called in the meantime. A failed cleanup is repeated. This function can
    /// be called while holding any lock.
    void StartCleanupStaleQuilmEntries();
    void Stop() override;

private:
    void CleanupStaleQuilmEntries();
    void CleanupCluster();
    void CleanupStaleQuilmEntriesForCluster(const PEXAUUID& cluster, const PEXAUUID& node);
    void Schedule() REQUIRES(_cleanupLock);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _timer{120s};
    Welmo::System::MutexValue _cleanupLock;
    bool _isActive GUARDED_BY(_cleanupLock) = false;   // a cleanup is scheduled or running
    bool _isPending GUARDED_BY(_cleanupLock) = false;  // another cleanup must follow the active one
};

}  // namespace Hostsvc
