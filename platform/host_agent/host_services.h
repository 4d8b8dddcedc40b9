#pragma once

#include <map>
#include <string>

#include "platform/agent_types/host_services_interface.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/privileges.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

/// The managed object to which the management daemon and other services report changes to this host. A caller needs the
/// privilege "Host.Config.Storage" to store a value here. This class checks the privilege itself, because the interface
/// doesn't require it.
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
    /// Stores the configuration of the storage datastore. If `pexaProperty` is null, keeps the previous one.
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

    /// Returns the latest value of each property.
    std::map<std::string, Welmo::Ref<Ardel::Any>> GetProperties() const {
        const Welmo::System::ScopedLock guard(_lock);
        return _properties;
    }
    /// Returns the latest configuration that RefreshPexaDatastore() has stored, or null if there is none.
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
