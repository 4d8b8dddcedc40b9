#pragma once

#include "platform/agent_types/host_services_interface.h"
#include "platform/base_types/disks.h"
#include "platform/base_types/encryption.h"
#include "platform/base_types/hosts.h"
#include "platform/base_types/tasks.h"
#include "platform/interpreter_bridge/soap_connection.h"

namespace PexaMgmt {

/// The connection of this process to the host agent. All functions are thread-safe.
///
/// The Get functions return stubs: local objects that forward each call to an object of the host agent, as the user
/// "pexamgmtd". Each stub is created when it is first needed, and shared by all callers. It belongs to this object, so
/// callers must not release it.
class QuaydConnection : public Welmo::ObjectImpl {
public:
    /// Returns the only instance, which is never destroyed. Throws ConnectionException if the host agent doesn't
    /// respond. In that case, the next call tries again.
    static QuaydConnection* GetInstance();
    /// Closes the connection for good, so that GetInstance() doesn't connect again. If there was no connection before,
    /// GetInstance() throws ConnectionException from now on.
    static void DisconnectInstance();

    /// Closes the connection for good. All later calls through it throw ConnectionException.
    void Disconnect() { _connection->Disconnect(); }

    /// Creates a stub for any object of the host agent. Throws TypeMismatchException if the object doesn't have this
    /// interface.
    template <class Interface>
    Welmo::Ref<Interface> CreateStub(Ardel::MoRef* ref) const {
        return Welmo::Ref<Interface>(Narrow<Interface>(CreateAnyStub(ref).Get()));
    }

    Quayd::HostsvcManager* GetHostsvcManager();
    Kor::Host::NetworkSystem* GetNetworkSystem();
    Kor::Host::StorageSystem* GetStorageSystem();
    Kor::Option::OptionManager* GetOptionManager();
    Kor::TaskManager* GetTaskManager();
    Kor::Host::DatastoreSystem* GetDatastoreSystem();
    Kor::Encryption::CryptoManagerHost* GetCryptoManager();
    Kor::HostSystem* GetHostSystem();

private:
    QuaydConnection();
    static Welmo::AtomicRef<QuaydConnection>& GetSlot();
    Welmo::Ref<Ardel::ManagedObject> CreateAnyStub(Ardel::MoRef* ref) const;
    template <class Interface>
    static Interface* Narrow(Ardel::ManagedObject* stub) {
        auto* narrowed = dynamic_cast<Interface*>(stub);
        if (narrowed == nullptr) Welmo::ThrowTypeMismatchException(typeid(Interface), typeid(*stub));
        return narrowed;
    }
    template <class Interface>
    Interface* GetStub(Welmo::AtomicRef<Interface>& slot, const char* id);

    const Welmo::Ref<PyCppArdel::SoapConnection> _connection;
    Welmo::AtomicRef<Quayd::HostsvcManager> _hostsvcManager;
    Welmo::AtomicRef<Kor::Host::NetworkSystem> _networkSystem;
    Welmo::AtomicRef<Kor::Host::StorageSystem> _storageSystem;
    Welmo::AtomicRef<Kor::Option::OptionManager> _optionManager;
    Welmo::AtomicRef<Kor::TaskManager> _taskManager;
    Welmo::AtomicRef<Kor::Host::DatastoreSystem> _datastoreSystem;
    Welmo::AtomicRef<Kor::Encryption::CryptoManagerHost> _cryptoManager;
    Welmo::AtomicRef<Kor::HostSystem> _hostSystem;
};

}  // namespace PexaMgmt
