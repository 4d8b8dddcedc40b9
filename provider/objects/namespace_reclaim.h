// Reclaims space that virtual machines have freed in datastores, so that the storage pool can use it again. To do so,
// turns on automatic unmapping in the kernel for the parts of a datastore (namespaces) with the most reclaimable space.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/host_state/host_state.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Controls automatic unmapping in one local datastore. It is on for up to ten mounted namespaces: those with the most
/// reclaimable space, if reclaiming is worthwhile. Each namespace for which it was turned on is remembered until it was
/// turned off successfully. If a namespace is no longer mounted, there is only one attempt to turn it off. The first
/// poll also turns off what an earlier daemon has left on.
class NamespaceReclaimWorker {
public:
    NamespaceReclaimWorker(const std::string& datastore, const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Turns on automatic unmapping for the namespaces with the most reclaimable space, and turns it off for all
    /// others. The next poll retries whatever fails.
    void PollAndReclaimNamespaces();

private:
    struct NamespaceItem {
        std::string name{};
        uint64_t reclaimable = 0;
    };

    /// Returns the namespaces for which automatic unmapping should be on, in descending order of reclaimable space.
    std::vector<NamespaceItem> FormCurrentReclaimList(const std::vector<std::string>& mounted) const;
    void EnableNamespaceAutoUnmap(const std::string& name);
    /// Turns off automatic unmapping. If this fails, the next poll tries again. `isOn` is false if it is unknown
    /// whether automatic unmapping is on. In that case, failures aren't logged, because the kernel may refuse to turn
    /// off what isn't on.
    void DisableNamespaceAutoUnmap(const std::string& name, bool isOn);
    void LogException(const HostCtl::Lib::Pexa::PexaCtlException& e) const;

    const std::string _containerId;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    /// The namespaces for which automatic unmapping may be on, by name. The value is true if it is known to be on. It
    /// is false if this is unknown, which happens after the daemon's start or if turning it on has failed.
    std::map<std::string, bool> _autoUnmapped;
    bool _isFirstPoll = true;
};

/// Polls all local datastores every 300 s, if the feature's switch is on. Does nothing while the product is disabled on
/// this host.
class NamespaceReclaimController : public Component {
public:
    NamespaceReclaimController(const Welmo::Ref<HostState>& state, const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                               const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _state(state), _kernel(kernel), _logger(logger) {}

    void RefreshLocked() override;
    void Stop() override { _next.Stop(); }

private:
    void ScheduleNamespaceReclaim();
    void PollAndReclaimDatastores();

    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _next{300s};
    Welmo::System::MutexValue _workLock;  // held while a poll is running
    /// One worker for each datastore, by datastore uuid. A datastore keeps its worker even if another cluster provides
    /// it now.
    std::map<std::string, NamespaceReclaimWorker> _workers GUARDED_BY(_workLock);
};

}  // namespace Hostsvc
