// Listens on a Unix socket and answers the questions that come in.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/thread.h"

namespace Ardel {

/// Each connection has a thread of its own, which answers its questions one after the other. They are at most 256, and
/// take at most half of the descriptors that the process may open: for a further one, the connection ends whose client
/// has let the server wait longest. While the server works for all of them, it refuses new ones.
class SocketServer {
public:
    /// Takes a question and returns the answer. Called in the connections' threads.
    using Handler = std::function<std::string(std::string question)>;

    /// Raises ConnectionException when the socket cannot be served.
    SocketServer(const std::string& path, Handler handler);
    /// Ends all connections. Answers under way get 10 s to finish.
    ~SocketServer();
    SocketServer(const SocketServer&) = delete;
    SocketServer& operator=(const SocketServer&) = delete;

private:
    struct State;

    const Welmo::Ref<State> _state;
    Welmo::System::Thread _acceptor;
};

}  // namespace Ardel
