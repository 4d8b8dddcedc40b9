// The host itself.
#pragma once

#include <vector>

#include "platform/base_types/hosts.h"
#include "platform/host_agent/datastore.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

class HostSystem : public Kor::HostSystem, public Ardel::ManagedObjectImpl {
public:
    explicit HostSystem(std::vector<Welmo::Ref<Datastore>> datastores)
        : ManagedObjectImpl("ha-host"), _datastores(std::move(datastores)) {}

    void GetRuntime(Welmo::Ref<RuntimeInfo>& result) override {
        result = new RuntimeInfo;
        result->cryptoState = std::string(CRYPTOSTATE_INCAPABLE);
    }
    void GetDatastore(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override {
        result = new Ardel::DataArray<Ardel::MoRef>;
        for (const Welmo::Ref<Datastore>& datastore : _datastores) result->push_back(datastore->_GetRef());
    }

private:
    const std::vector<Welmo::Ref<Datastore>> _datastores;
};

}  // namespace HostAgent
