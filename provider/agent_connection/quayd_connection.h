// The process's one connection to the host agent, and stubs of the agent's objects that many callers share.
#pragma once

#include "platform/agent_types/host_services_interface.h"
#include "platform/base_types/disks.h"
#include "platform/base_types/encryption.h"
#include "platform/base_types/hosts.h"
#include "platform/base_types/tasks.h"
#include "platform/interpreter_bridge/soap_connection.h"

namespace PexaMgmt {

/// Stubs are made on first use and call as the user "pexamgmtd". They stay this object's; callers borrow them. Every
/// operation may be called from any thread; callers that are first at the same time get the same stub.
class QuaydConnection : public Welmo::ObjectImpl {
public:
    /// Lives as long as the process. Throws ConnectionException when there is no agent; the next call tries again.
    static QuaydConnection* GetInstance();
    /// Disconnects, and nobody connects afterwards: GetInstance throws ConnectionException where there is no instance.
    static void DisconnectInstance();

    /// Final: calls through the connection throw ConnectionException afterwards.
    void Disconnect() { _connection->Disconnect(); }

    /// A stub of any object of the agent. Throws the type-mismatch exception when the object has another interface.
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
