#pragma once

#include "platform/runtime/simulated_clock.h"
#include "provider/host_system/kelm_provider.h"
#include "provider/testing/host.h"

namespace Hostsvc {

/// A simulated host with a provider, for tests. Start() creates the provider, and TearDown() stops it after each test.
class ProviderHost : public Pexasvc::BackendTest {
protected:
    /// Stops the provider before the members of the test's own fixture are destroyed, because the provider's background
    /// work may still use them. First ends all simulated failures and delays of platform calls, so that the provider
    /// can stop.
    void TearDown() override {
        Welmo::CallGate::Reset();
        if (provider) provider->Stop();
        Welmo::Test::SimulatedClock::Settle();
    }

    /// Creates and starts the provider, as the daemon does. The provider calls `control` when the daemon's services
    /// must be started or stopped.
    void Start(const std::function<void(HostCtl::Pexa::ServiceControlAction)>& control = {}) {
        provider = new PexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, true, control, {});
        provider->Initialize();
        Welmo::Test::SimulatedClock::Settle();
    }
    void Refresh() const {
        const ProviderGuard guard(provider);
        provider->Refresh();
    }
    template <class Component>
    Component& Get() const {
        return provider->GetComponents().Get<Component>();
    }

    Welmo::Ref<PexaSystemKelmProvider> provider;
};

/// Returns the name of a host's architecture, for the names of parameterized tests. 1 means disk groups, and 2 means a
/// storage pool.
inline std::string NameArchitecture(uint32_t personality) { return personality == 1 ? "DiskGroups" : "StoragePool"; }

}  // namespace Hostsvc
