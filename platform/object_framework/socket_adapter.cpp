/*
 * Sends calls over a pool of open connections. Invoke() takes a connection out of the pool, so no
 * other thread can use it meanwhile, and puts it back only after a complete response. If an
 * exception comes first, the connection is closed, and a late response can't reach the next call.
 */
#include "platform/object_framework/socket_adapter.h"

#include <algorithm>
#include <optional>

#include "platform/object_framework/call_text.h"
#include "platform/object_framework/fault.h"
#include "platform/runtime/thread.h"

namespace Ardel {

using Welmo::System::ExternalWait;

SocketAdapter::SocketAdapter(std::string socket) : _socket(std::move(socket)) {}
SocketAdapter::~SocketAdapter() = default;

Welmo::Ref<Any> SocketAdapter::Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                                      RequestContext* context) {
    std::string message = WriteCall(*ref, *method, arguments, context);
    // Checked before a connection is taken, so an oversized request doesn't cost one. Exactly
    // 67108864 bytes still pass.
    if (message.size() > kMaxMessageSize) ThrowRuntimeFault("The arguments exceed the maximum message size");
    SocketChannel channel = TakeChannel();
    try {
        channel.Write(message);
    } catch (const Welmo::ConnectionException&) {
        // The server has just closed the idle connection, so it can't have read the request. Sending the request again
        // is safe.
        channel = SocketChannel::Connect(_socket);
        // A second failure goes to the caller; there is no further attempt.
        channel.Write(message);
    }
    {
        ExternalWait wait(channel.IsToThisProcess() ? ExternalWait::OwnResponse : ExternalWait::Response);
        if (!channel.Read(message)) throw Welmo::ConnectionException(_socket + " closed the connection");
    }
    KeepChannel(std::move(channel));
    return ReadResponse(std::move(message));
}

void SocketAdapter::Connect() { KeepChannel(TakeChannel()); }

void SocketAdapter::KeepChannel(SocketChannel channel) {
    const Welmo::AtomicGuard guard(_guard);
    _idle.push_back({Welmo::System::GetForkCount(), ::pthread_self(), std::move(channel)});
}

SocketChannel SocketAdapter::TakeChannel() {
    while (true) {
        std::optional<SocketChannel> channel;
        {
            const Welmo::AtomicGuard guard(_guard);
            // After a fork, parent and child share these sockets, and their messages would mix.
            // Erasing closes only this process's descriptors.
            std::erase_if(_idle, [](const Idle& idle) { return idle.forkCount != Welmo::System::GetForkCount(); });
            if (_idle.empty()) break;
            const auto own = std::ranges::find(_idle, ::pthread_self(), &Idle::thread);
            // Without a connection of its own, the thread takes the one returned last.
            const auto chosen = own != _idle.end() ? own : _idle.end() - 1;
            channel.emplace(std::move(chosen->channel));
            _idle.erase(chosen);
        }
        // Runs without the lock. A rejected connection is closed, and the loop tries the next one
        // until the pool is empty.
        if (channel->IsIdle()) return std::move(*channel);  // otherwise, the server has closed the connection
    }
    return SocketChannel::Connect(_socket);
}

}  // namespace Ardel
