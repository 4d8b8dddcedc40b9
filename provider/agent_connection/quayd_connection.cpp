/*
 * Creates the process-wide connection to the host agent and the stubs that forward calls through
 * it. GetInstance() connects on first use, and each getter passes its slot and the ID of an agent
 * object to GetStub(), which creates the stub on first use. Slots are filled without a lock:
 * threads may create duplicates, but all continue with the object that the slot holds.
 */
#include "provider/agent_connection/quayd_connection.h"

#include <atomic>

#include "platform/runtime/exception.h"

namespace PexaMgmt {

using Welmo::Ref;

namespace {
std::atomic<bool> sIsClosed{false};
}

QuaydConnection::QuaydConnection() : _connection(PyCppArdel::SoapConnection::GetLocalKorServiceConnection()) {}

Welmo::AtomicRef<QuaydConnection>& QuaydConnection::GetSlot() {
    // Allocated and never deleted, so that threads that still run while the process exits can use
    // the connection.
    static auto* const slot = new Welmo::AtomicRef<QuaydConnection>;
    return *slot;
}

QuaydConnection* QuaydConnection::GetInstance() {
    if (QuaydConnection* connection = GetSlot().Get()) return connection;
    if (sIsClosed) throw Welmo::ConnectionException("The connection to the host agent is closed");
    QuaydConnection* connection = GetSlot().InstallIfEmpty(new QuaydConnection);
    // Another thread may have called DisconnectInstance() while the connection was being created.
    if (sIsClosed) connection->Disconnect();
    return connection;
}

void QuaydConnection::DisconnectInstance() {
    // The flag must be set before the slot is read. GetInstance() does the reverse: it fills the
    // slot, then reads the flag. So whatever the timing, at least one of the two sees the other's
    // change and disconnects.
    sIsClosed = true;
    if (QuaydConnection* connection = GetSlot().Get()) connection->Disconnect();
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
    const Ref<Ardel::MoRef> ref = Ardel::MakeMoRef(Ardel::GetMoType<Interface>(), id);
    // The slot keeps a reference, so the returned pointer stays valid as long as this connection
    // exists.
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
Kor::HostSystem* QuaydConnection::GetHostSystem() { return GetStub(_hostSystem, "ha-host"); }

}  // namespace PexaMgmt
