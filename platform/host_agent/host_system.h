// The host itself.
#pragma once

#include "platform/base_types/hosts.h"
#include "platform/host_agent/datastores.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

class HostSystem : public Kor::HostSystem, public Ardel::ManagedObjectImpl {
public:
    explicit HostSystem(const Welmo::Ref<Datastores>& datastores)
        : ManagedObjectImpl("ha-host"), _datastores(datastores) {}

    void GetRuntime(Welmo::Ref<RuntimeInfo>& result) override {
        result = new RuntimeInfo;
        result->cryptoState = std::string(CRYPTOSTATE_INCAPABLE);
    }
    void GetDatastore(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override {
        _datastores->GetDatastore(result);
    }

private:
    const Welmo::Ref<Datastores> _datastores;
};

}  // namespace HostAgent
