#pragma once

#include <pthread.h>

#include <string>
#include <vector>

#include "platform/object_framework/managed_object.h"
#include "platform/object_framework/socket_channel.h"
#include "platform/runtime/object.h"

namespace Ardel {

/// Calls objects that another process serves on a Unix socket. Several threads may make calls at the same time, each on
/// its own connection. Connections stay open for later calls. A forked process opens new connections.
class SocketAdapter : public StubAdapter {
public:
    /// Doesn't connect until the first call.
    explicit SocketAdapter(std::string socket);
    ~SocketAdapter() override;

    /// Connects at once, to check whether a server is listening. Throws ConnectionException if there is none.
    void Connect();

    /// Throws ConnectionException if no server is listening, or if the connection fails during the call. In the second
    /// case, the server may or may not have executed the call. The next call connects again.
    Welmo::Ref<Any> Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                           RequestContext* context) override;

private:
    SocketChannel TakeChannel();
    void KeepChannel(SocketChannel channel);

    const std::string _socket;
    Welmo::AtomicGuard::Slot _guard;  // protects _idle
    struct Idle {
        int forkCount;  // the GetForkCount() of the process that opened the connection
        /// The thread that used the connection last. Its next call uses the same connection, and thus the same thread
        /// of the server. This makes calls several times as fast.
        pthread_t thread;
        SocketChannel channel;
    };
    std::vector<Idle> _idle;
};

}  // namespace Ardel
