#pragma once

#include "platform/runtime/simulated_clock.h"
#include "provider/host_system/kelm_provider.h"
#include "provider/testing/host.h"

namespace Hostsvc {

/// A simulated host whose provider stops at the end, with nothing failing or held any more.
class ProviderHost : public Pexasvc::BackendTest {
protected:
    void TearDown() override {  // while what a test's own fixture has is still there for the provider's work
        Welmo::CallGate::Reset();
        if (provider) provider->Stop();
        Welmo::Test::SimulatedClock::Settle();
    }

    /// As in the daemon, whose services `control` starts and stops.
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

/// Names a test case for this architecture: 1 means disk groups, 2 a storage pool.
inline std::string NameArchitecture(uint32_t personality) { return personality == 1 ? "DiskGroups" : "StoragePool"; }

}  // namespace Hostsvc
