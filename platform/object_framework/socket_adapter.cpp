#include "platform/object_framework/socket_adapter.h"

#include "platform/object_framework/call_text.h"
#include "platform/object_framework/fault.h"
#include "platform/runtime/thread.h"

namespace Ardel {

using Welmo::System::OutsideWait;
using Welmo::System::ScopedLock;

SocketAdapter::SocketAdapter(std::string socket) : _socket(std::move(socket)) {}
SocketAdapter::~SocketAdapter() = default;

Welmo::Ref<Any> SocketAdapter::Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                                      RequestContext* context) {
    std::string message = WriteCall(*ref, *method, arguments, context);
    if (message.size() > kMaxMessageSize) ThrowRuntimeFault("The arguments are too long for a call");
    SocketChannel channel = TakeChannel();
    channel.Write(message);
    {
        OutsideWait wait(channel.IsToThisProcess() ? OutsideWait::OwnAnswer : OutsideWait::Answer);
        if (!channel.Read(message)) throw Welmo::ConnectionException(_socket + " closed the connection");
    }
    {
        ScopedLock guard(_lock);
        _idle.push_back(std::move(channel));
    }
    return ReadAnswer(std::move(message));
}

void SocketAdapter::Connect() {
    SocketChannel channel = TakeChannel();
    ScopedLock guard(_lock);
    _idle.push_back(std::move(channel));
}

SocketChannel SocketAdapter::TakeChannel() {
    ScopedLock guard(_lock);
    while (!_idle.empty()) {
        SocketChannel channel = std::move(_idle.back());
        _idle.pop_back();
        if (channel.IsIdle()) return channel;  // otherwise the server has ended it
    }
    guard.Unlock();
    return SocketChannel::Connect(_socket);
}

std::string SocketAdapter::GetIdentity() const { return _socket; }

}  // namespace Ardel
