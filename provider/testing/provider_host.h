#pragma once

#include "platform/runtime/driven_clock.h"
#include "provider/host_system/kelm_provider.h"
#include "provider/testing/host.h"

namespace Hostsvc {

/// A simulated host whose provider stops at the end, with nothing failing or held any more.
class ProviderHost : public Pexasvc::BackendTest {
protected:
    ~ProviderHost() override {
        Welmo::CallGate::Reset();
        if (provider) provider->Stop();
        Welmo::Test::DrivenClock::Settle();
    }

    void Start() {
        provider = new PexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, true, {}, {});
        provider->Initialize();
        Welmo::Test::DrivenClock::Settle();
    }

    Welmo::Ref<PexaSystemKelmProvider> provider;
};

}  // namespace Hostsvc
