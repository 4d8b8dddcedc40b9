#pragma once

#include <functional>
#include <string>

#include "platform/runtime/thread.h"

namespace Ardel {

/// Listens on a Unix socket, and handles the requests of clients.
///
/// Each connection has its own thread, which handles one request at a time. At most 256 connections are open, and they
/// use at most half of the process's file descriptors. If there are more clients, the server closes the connection that
/// has been idle longest. A connection also counts as idle if its client hasn't read the whole response after a second;
/// closing it cuts off that response. If no connection is idle, the server refuses new clients.
class SocketServer {
public:
    /// Handles a request and returns the response. Called on the threads of the connections.
    using Handler = std::function<std::string(std::string request)>;

    /// Throws ConnectionException if the server can't listen on this path.
    SocketServer(const std::string& path, Handler handler);
    /// Closes all connections. Waits up to 10 s for requests that are in progress.
    ~SocketServer();
    SocketServer(const SocketServer&) = delete;
    SocketServer& operator=(const SocketServer&) = delete;

private:
    struct State;

    const Welmo::Ref<State> _state;
    Welmo::System::Thread _acceptor;
};

}  // namespace Ardel
