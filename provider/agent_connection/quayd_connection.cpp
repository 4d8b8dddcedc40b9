#include "provider/agent_connection/quayd_connection.h"

namespace PexaMgmt {

using Welmo::Ref;

QuaydConnection::QuaydConnection() : _connection(PyCppArdel::SoapConnection::GetLocalKorServiceConnection()) {}

Welmo::AtomicRef<QuaydConnection>& QuaydConnection::GetSlot() {
    static auto* const slot = new Welmo::AtomicRef<QuaydConnection>;
    return *slot;
}

QuaydConnection* QuaydConnection::GetInstance() {
    QuaydConnection* connection = GetSlot().Get();
    return connection != nullptr ? connection : GetSlot().InstallIfEmpty(new QuaydConnection);
}

void QuaydConnection::DisconnectInstance() {
    if (const QuaydConnection* connection = GetSlot().Get()) connection->_connection->Disconnect();
}

Ref<Ardel::ManagedObject> QuaydConnection::CreateAnyStub(Ardel::MoRef* ref) const {
    if (ref->GetType() == nullptr) {
        Welmo::ThrowTypeMismatchException("Ardel::ManagedObject", "an unknown interface of " + ref->GetId());
    }
    const Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
    context->Set("realUser", new Ardel::Primitive<std::string>("pexamgmtd"));
    return Ref<Ardel::ManagedObject>(ref->GetType()->CreateStub(ref, _connection->GetStubAdapter(), context.Get()));
}

template <class Interface>
Interface* QuaydConnection::GetStub(Welmo::AtomicRef<Interface>& slot, const char* id) {
    if (Interface* stub = slot.Get()) return stub;
    const Ref<Ardel::MoRef> ref =
        Ardel::MakeMoRef(Ardel::GetMoType<Interface>(), id, _connection->GetStubAdapter()->GetIdentity());
    return slot.InstallIfEmpty(CreateStub<Interface>(ref.Get()).Get());
}

Quayd::HostsvcManager* QuaydConnection::GetHostsvcManager() {
    return GetStub(_hostsvcManager, "ha-internalsvc-hostsvcmgr");
}
Kor::Host::NetworkSystem* QuaydConnection::GetNetworkSystem() { return GetStub(_networkSystem, "networkSystem"); }
Kor::Host::StorageSystem* QuaydConnection::GetStorageSystem() { return GetStub(_storageSystem, "storageSystem"); }
Kor::Option::OptionManager* QuaydConnection::GetOptionManager() { return GetStub(_optionManager, "ha-adv-options"); }
Kor::TaskManager* QuaydConnection::GetTaskManager() { return GetStub(_taskManager, "ha-taskmgr"); }
Kor::Host::DatastoreSystem* QuaydConnection::GetDatastoreSystem() {
    return GetStub(_datastoreSystem, "ha-datastoresystem");
}
Kor::Encryption::CryptoManagerHost* QuaydConnection::GetCryptoManager() {
    return GetStub(_cryptoManager, "ha-crypto-manager");
}

}  // namespace PexaMgmt
