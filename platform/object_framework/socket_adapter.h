#pragma once

#include <pthread.h>

#include <string>
#include <vector>

#include "platform/object_framework/managed_object.h"
#include "platform/object_framework/socket_channel.h"
#include "platform/runtime/object.h"

namespace Ardel {

/// Calls objects that another process serves on a Unix socket. Each call has a connection to itself, so that calls from
/// several threads run side by side; connections are kept for the next calls. A forked process makes its own.
class SocketAdapter : public StubAdapter {
public:
    /// Connects with the first call.
    explicit SocketAdapter(std::string socket);
    ~SocketAdapter() override;

    /// Connects already now, to learn whether somebody serves the socket. Raises ConnectionException when nobody does.
    void Connect();

    /// Raises ConnectionException when nobody serves the socket or the connection breaks. It is then not known whether
    /// the call was carried out. The next call connects again.
    Welmo::Ref<Any> Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                           RequestContext* context) override;

private:
    SocketChannel TakeChannel();
    void Keep(SocketChannel channel);

    const std::string _socket;
    Welmo::AtomicGuard::Slot _guard;  // of the idle connections
    struct Idle {
        int forkCount;  // of the process that made it
        /// Which used it last. It takes the same again: a pair of threads that stays together is several times as fast.
        pthread_t thread;
        SocketChannel channel;
    };
    std::vector<Idle> _idle;
};

}  // namespace Ardel
