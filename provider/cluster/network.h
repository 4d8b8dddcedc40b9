// The kernel network interfaces that carry the product's traffic, as callers see and change them.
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

/// What the interfaces are to carry, for callers who say more than a configuration can.
using NicConfigs = std::optional<std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>>;

/// Every change is announced to the host agent. What the kernel refuses is thrown as SystemError; nothing is undone,
/// but a malformed address changes nothing.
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

    /// Appends what the storage backend knows of the interfaces.
    void RefreshPexaInfo(std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& nics) const;
    /// The names of the interfaces by their traffic: "pexa", "witness", "pexaExternal". An empty filter gives all;
    /// "pexa_external" is the one for external clients.
    void GetPexaNics(const std::string& filter, Welmo::Ref<Nics>& nics) const;
    /// The kernel looks at one interface anew, or, a little later, at all of them. Failures are logged.
    void RefreshPexaKelmnics(const std::string& name);
    void RefreshKelmnicInfo() REQUIRES(theProviderLock);
    void SelectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics);
    void DeselectPexaKelmnic(const std::string& name, const std::string& trafficType, Welmo::Ref<Nics>& nics);

    /// Makes the interfaces those of the requested ports, whose traffic types FindTraffic knows. What a port doesn't
    /// name stays as it is, or gets its standard value on a new interface. The others lose the storage traffic; where
    /// that would cut the host off, those whose ports don't name their traffic carry it.
    void UpdateNetwork(Kor::Pexa::Host::ConfigInfo::NetworkInfo& network) REQUIRES(theProviderLock);
    void UpdateAdvNetworkConfig(const std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>& configs)
        REQUIRES(theProviderLock);

private:
    void CheckSelection(const std::string& name, const std::string& trafficType) const REQUIRES(theProviderLock);
    /// After a change that no update of the configuration tells the host agent of.
    void PostSelection() REQUIRES(theProviderLock);
    /// The change tells whether there was one.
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
    std::atomic<int> _refreshRequests{0};  // 0: none waits or runs
};

}  // namespace Hostsvc
