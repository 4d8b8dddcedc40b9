// Gives the space that machines have freed in the datastores back to the storage pool.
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

/// One local datastore. Of its namespaces, the ten with the most to give back have automatic unmapping on; what was
/// switched on is remembered until it is off. An unmounted one is switched off once, whether or not that works. What an
/// earlier daemon has left on, the first poll finds.
class NamespaceReclaimWorker {
public:
    NamespaceReclaimWorker(const std::string& datastore, const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// What fails is left to the next poll.
    void PollAndReclaimNamespaces();

private:
    struct NamespaceItem {
        std::string name{};
        uint64_t reclaimable = 0;
    };

    /// The most first.
    std::vector<NamespaceItem> FormCurrentReclaimList(const std::vector<std::string>& mounted) const;
    void EnableNamespaceAutoUnmap(const std::string& name);
    void DisableNamespaceAutoUnmap(const std::string& name);

    const std::string _containerId;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    /// By name: true, or false where nobody knows: at first, and where a call failed half-way.
    std::map<std::string, bool> _switchedOn;
    bool _isFirstPoll = true;
};

/// Polls every 300 s, where the feature's switch is on and the product is enabled.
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
    Welmo::System::MutexValue _turn;  // held by the work
    /// By datastore uuid. A datastore that another cluster serves since keeps its worker.
    std::map<std::string, NamespaceReclaimWorker> _workers GUARDED_BY(_turn);
};

}  // namespace Hostsvc
