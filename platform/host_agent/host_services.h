// What the agent's own services tell it of this host, and ask it to look at again.
#pragma once

#include <map>
#include <string>

#include "platform/agent_types/host_services_interface.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/privileges.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

/// What it keeps comes from those who may change the host's storage. The interface itself asks for no privilege.
class HostServices : public Quayd::HostsvcManager, public Ardel::ManagedObjectImpl {
public:
    HostServices() : ManagedObjectImpl("ha-internalsvc-hostsvcmgr") {}

    void UpdatePexaProperty(const std::string& propertyPath, Ardel::Any* property) override {
        CheckCaller();
        Welmo::CallGate::Enter("HostAgent.UpdatePexaProperty", propertyPath);
        Welmo::Ref<Ardel::Any> value(property);
        const Welmo::System::ScopedLock guard(_lock);
        value.Swap(_properties[propertyPath]);
    }
    /// Without a value the one before it still holds.
    void RefreshPexaDatastore(Ardel::Any* pexaProperty) override {
        CheckCaller();
        Welmo::CallGate::Enter("HostAgent.RefreshPexaDatastore");
        if (pexaProperty == nullptr) return;
        Welmo::Ref<Ardel::Any> value(pexaProperty);
        const Welmo::System::ScopedLock guard(_lock);
        value.Swap(_datastoreConfig);
    }
    void RefreshDatastores() override { Welmo::CallGate::Enter("HostAgent.RefreshDatastores"); }
    void RefreshPhysicalNic(const std::string& name) override {
        Welmo::CallGate::Enter("HostAgent.RefreshPhysicalNic", name);
    }
    void RefreshDefaultGateway() override { Welmo::CallGate::Enter("HostAgent.RefreshDefaultGateway"); }
    void RefreshServiceConsoleNic() override { Welmo::CallGate::Enter("HostAgent.RefreshServiceConsoleNic"); }
    void RefreshNetworkConfig() override { Welmo::CallGate::Enter("HostAgent.RefreshNetworkConfig"); }
    void ListModeOperations(Welmo::Ref<Ardel::Array<std::string>>& result) override {
        Welmo::CallGate::Enter("HostAgent.ListModeOperations");
        result = new Ardel::Array<std::string>;
    }

    /// The last value of each property.
    std::map<std::string, Welmo::Ref<Ardel::Any>> GetProperties() const {
        const Welmo::System::ScopedLock guard(_lock);
        return _properties;
    }
    /// The last value that came with a refresh of the storage datastore; null before the first.
    Welmo::Ref<Ardel::Any> GetDatastoreConfig() const {
        const Welmo::System::ScopedLock guard(_lock);
        return _datastoreConfig;
    }

private:
    static void CheckCaller() {
        constexpr const char* kNeeded = "Host.Config.Storage";
        if (!Ardel::IsGrantedToCaller(kNeeded)) Ardel::ThrowAccessDenied(kNeeded);
    }

    mutable Welmo::System::MutexValue _lock;
    std::map<std::string, Welmo::Ref<Ardel::Any>> _properties GUARDED_BY(_lock);
    Welmo::Ref<Ardel::Any> _datastoreConfig GUARDED_BY(_lock);
};

}  // namespace HostAgent
