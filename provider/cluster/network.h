#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/base_types/pexa_configuration.h"
#include "platform/object_framework/values.h"
#include "provider/agent_connection/notifications.h"
#include "provider/backend/pexa_manager.h"
#include "provider/host_state/announcements.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

/// Settings of network interfaces that a caller passes in addition to a configuration. They are applied after the
/// configuration's own network settings.
using NicConfigs = std::optional<std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>>;

/// Reads and changes the kernel's network interfaces that carry storage traffic. Notifies the host agent of every
/// change. If the kernel refuses a change, throws SystemError and keeps the changes that were made before. Malformed
/// addresses are detected before the first change.
class Network : public Component {
public:
    using Nics = Ardel::DataArray<Ardel::KeyAnyValue>;

    Network(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
            const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend,
            const Welmo::Ref<HostState>& state, const Welmo::Ref<Announcements>& announcements,
            const Welmo::Ref<NotificationList>& notices, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock),
          _kernel(kernel),
          _backend(backend),
          _state(state),
          _announcements(announcements),
          _notices(notices),
          _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock) { RefreshKelmnicInfo(); }
    void RefreshLocked() override REQUIRES(theProviderLock) { NotifyNetworkUpdate(); }

    /// Appends the settings of all interfaces, as the storage backend reports them.
    void RefreshPexaInfo(std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics) const;
    /// Returns the names of the interfaces, grouped by the traffic that they carry: "pexa", "witness" and
    /// "pexaExternal". `filter` selects one of these groups. It is "pexa", "witness", or "pexa_external" for the third
    /// group. An empty filter selects all groups.
    void GetPexaNics(const std::string& filter, Welmo::Ref<Nics>& nics) const;
    /// Makes the kernel reread the state of one interface. An empty `name` means all interfaces; they are refreshed on
    /// another thread, and this function doesn't wait for that. Failures are logged. Don't hold the provider lock
    /// during this call.
    void RefreshPexaKelmnics(const std::string& name);
    /// Makes the kernel reread the state of all interfaces, and waits for that. Failures are logged.
    void RefreshKelmnicInfo() REQUIRES(theProviderLock);
    /// These two functions add or remove a type of traffic on an interface, and set `nics` to the result of
    /// GetPexaNics(). Don't hold the provider lock when you call them.
    void SelectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics);
    void DeselectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics);

    /// Configures the interfaces that `network` lists as ports. Settings that a port doesn't contain are left
    /// unchanged, or get their default values if the interface is new. All other interfaces lose their storage traffic.
    /// If the host would lose its storage traffic completely, the listed ports that name no traffic types carry it. If
    /// some ports name external traffic, all other interfaces lose it. An interface that carries no traffic anymore is
    /// deleted. All traffic types in `network` must be valid (see FindTraffic()).
    void UpdateNetwork(Kor::Pexa::Host::ConfigInfo::NetworkInfo& network) REQUIRES(theProviderLock);
    void UpdateAdvNetworkConfig(const std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& configs)
        REQUIRES(theProviderLock);

private:
    void CheckSelection(const std::string& name, const std::string& trafficType) const REQUIRES(theProviderLock);
    /// Notifies the host agent after SelectPexaKelmnic() or DeselectPexaKelmnic() has changed an interface.
    /// Configuration updates don't need this, because they notify the agent themselves.
    void PostSelection() REQUIRES(theProviderLock);
    /// Runs `change`, and then notifies the host agent, even if `change` failed. `change` returns false if there was
    /// nothing to change; in that case the agent isn't notified.
    void ChangeInterfaces(const std::function<bool()>& change);
    void NotifyNetworkUpdate();
    void RefreshAll();

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<Announcements> _announcements;
    const Welmo::Ref<NotificationList> _notices;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<int> _refreshRequests{0};  // unfinished requests to refresh all interfaces
};

}  // namespace Hostsvc
