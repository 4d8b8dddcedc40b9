#include "platform/interpreter_bridge/soap_connection.h"

#include "platform/object_framework/socket_adapter.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {

using Ardel::StubAdapter;
using Welmo::Ref;

namespace {

Welmo::AtomicRef<StubAdapter>& GetLocalAgent() {
    static auto* const agent = new Welmo::AtomicRef<StubAdapter>;
    return *agent;
}

/// Calls the host agent that runs in this process. A forked child process calls the management daemon instead, because
/// its copy of the agent doesn't run.
class LocalAgentAdapter : public StubAdapter {
public:
    explicit LocalAgentAdapter(StubAdapter* agent) : _agent(agent) {}

    Ref<Ardel::Any> Invoke(Ardel::MoRef* ref, Ardel::ManagedMethod* method, const Ardel::ArgumentList& arguments,
                           Ardel::RequestContext* context) override {
        return (Welmo::System::GetForkCount() == 0 ? _agent : _daemon)->Invoke(ref, method, arguments, context);
    }

private:
    const Ref<StubAdapter> _agent;
    const Ref<StubAdapter> _daemon{new Ardel::SocketAdapter(kDaemonSocket)};
};

/// Forwards calls to another adapter until Close() is called.
class ClosableAdapter : public StubAdapter {
public:
    explicit ClosableAdapter(StubAdapter* adapter) : _adapter(adapter) {}

    Ref<Ardel::Any> Invoke(Ardel::MoRef* ref, Ardel::ManagedMethod* method, const Ardel::ArgumentList& arguments,
                           Ardel::RequestContext* context) override {
        Ref<StubAdapter> adapter;
        {
            Welmo::System::ScopedLock guard(_lock);
            adapter = _adapter;
        }
        if (!adapter) throw Welmo::ConnectionException("The connection to the host agent is closed");
        return adapter->Invoke(ref, method, arguments, context);
    }

    void Close() {
        Ref<StubAdapter> adapter;
        Welmo::System::ScopedLock guard(_lock);
        adapter.Swap(_adapter);
    }

    bool IsClosed() const {
        Welmo::System::ScopedLock guard(_lock);
        return !_adapter;
    }

private:
    mutable Welmo::System::MutexValue _lock;
    Ref<StubAdapter> _adapter GUARDED_BY(_lock);
};

class Connection : public SoapConnection {
public:
    explicit Connection(StubAdapter* adapter) : _adapter(new ClosableAdapter(adapter)) {}

    StubAdapter* GetStubAdapter() override { return _adapter.Get(); }
    void Disconnect() override { _adapter->Close(); }
    bool IsClosed() const override { return _adapter->IsClosed(); }

private:
    const Ref<ClosableAdapter> _adapter;
};

}  // namespace

void SoapConnection::SetLocalAgent(StubAdapter* adapter) {
    GetLocalAgent().InstallIfEmpty(new LocalAgentAdapter(adapter));
}

bool SoapConnection::HasLocalAgent() { return GetLocalAgent().Get() != nullptr; }

SoapConnection* SoapConnection::GetLocalKorServiceConnection() {
    static auto* const connection = new Welmo::AtomicRef<SoapConnection>;
    if (SoapConnection* created = connection->Get()) return created;
    Ref<StubAdapter> adapter = GetLocalAgent().Get();
    if (!adapter) {
        Ref<Ardel::SocketAdapter> socket(new Ardel::SocketAdapter(kDaemonSocket));
        socket->Connect();
        adapter = socket.Get();
    }
    return connection->InstallIfEmpty(new Connection(adapter.Get()));
}

}  // namespace PyCppArdel
