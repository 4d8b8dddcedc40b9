// Deletes what hosts that have left the cluster still own in its directory.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

class StaleEntries : public Component {
public:
    StaleEntries(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                 const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _logger(logger) {}

    /// A pass runs 120 s later, if that is enabled, and does something on the host that leads. Requests that come until
    /// its end have one more pass together. May be called under any lock.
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
    bool _isActive GUARDED_BY(_cleanupLock) = false;   // a pass waits or runs
    bool _isPending GUARDED_BY(_cleanupLock) = false;  // and another one was asked for
};

}  // namespace Hostsvc
