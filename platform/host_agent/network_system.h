// The managed object that represents the host's network.
#pragma once

#include "platform/base_types/hosts.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

class NetworkSystem : public Kor::Host::NetworkSystem, public Ardel::ManagedObjectImpl {
public:
    NetworkSystem() : ManagedObjectImpl("networkSystem") {}
    void Refresh() override { Welmo::CallGate::Enter("HostAgent.Refresh"); }
};

}  // namespace HostAgent
