#include "platform/object_framework/socket_server.h"

#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <limits>
#include <list>
#include <memory>

#include "platform/object_framework/socket_channel.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"

namespace Ardel {

using Welmo::System::ExternalWait;
using Welmo::System::ScopedLock;
using Welmo::System::Thread;

namespace {

constexpr std::int64_t kNotIdle = std::numeric_limits<std::int64_t>::max();

/// Returns the maximum number of connections. They may use at most half of the process's file descriptors. The rest is
/// for disks, databases and logs.
std::ptrdiff_t GetMaxConnections() {
    constexpr rlim_t kMax = 256;
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return static_cast<std::ptrdiff_t>(std::min(kMax, limit.rlim_cur / 2));
}

}  // namespace

/// The server's data. The threads of the connections share it, because they may continue after the server was
/// destroyed.
struct SocketServer::State : public Welmo::ObjectImpl {
    struct Connection {
        explicit Connection(SocketChannel connected) : channel(std::move(connected)) {}

        SocketChannel channel;
        std::unique_ptr<Thread> thread;
        bool isEnding = false;
        /// The time (Clock::MonotonicMicros) at which the server began to wait for the client to send a request or read
        /// a response. It is kNotIdle while the server handles a request.
        std::atomic<std::int64_t> idleSince{Welmo::Clock::MonotonicMicros()};
        std::atomic<bool> isSendingResponse{false};
    };
    using Connections = std::list<Connection>;

    State(std::string socketPath, Handler requestHandler)
        : path(std::move(socketPath)), handler(std::move(requestHandler)), listener(path) {}

    const std::string path;
    const Handler handler;
    SocketListener listener;
    Welmo::System::MutexValue lock;
    Welmo::System::ConditionVariable allHandled;
    Connections connections GUARDED_BY(lock);
    bool isFull GUARDED_BY(lock) = false;
    // These two variables are atomic, because a lock would slow down concurrent calls. Each request increases
    // activeRequests before it checks isStopping, so Stop() doesn't miss any request.
    std::atomic<int> activeRequests{0};
    std::atomic<bool> isStopping{false};

    void Accept();
    void Connect(int descriptor);
    /// If there are too many connections, closes the one that has been idle longest. Returns false if none can be
    /// closed, because all of them are handling requests.
    bool EvictIfFullLocked() REQUIRES(lock);
    void Serve(Connections::iterator connection);
    void HandleRequests(Connection& connection);
    void Stop();
};

void SocketServer::State::Accept() {
    constexpr std::int64_t kRetryMicros = 1'000'000;
    while (true) {
        int descriptor = 0;
        int error = 0;
        {
            ExternalWait wait(ExternalWait::ClientRequest);
            descriptor = ::accept4(listener.Get(), nullptr, nullptr, SOCK_CLOEXEC);
            error = errno;
        }
        if (descriptor >= 0) {
            Connect(descriptor);
            continue;
        }
        if (isStopping) return;
        if (error == EINTR || error == ECONNABORTED) continue;
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Cannot accept a connection on %1: error %2",
                                                    path, error);
        if (!Welmo::Clock::Sleep(kRetryMicros)) return;
    }
}

void SocketServer::State::Connect(int descriptor) {
    Connections added;
    added.emplace_back(SocketChannel(descriptor));
    const auto connection = added.begin();
    ScopedLock guard(lock);
    if (isStopping || !EvictIfFullLocked()) return;
    connections.splice(connections.end(), added);
    try {
        connection->thread = std::make_unique<Thread>(
            "connection", [self = Welmo::Ref<State>(this), connection] { self->Serve(connection); });
    } catch (const std::exception& e) {
        connections.erase(connection);
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING,
                                                    "Cannot start a thread for a connection on %1: %2", path, e);
    }
}

bool SocketServer::State::EvictIfFullLocked() {
    const bool wasFull = std::exchange(isFull, false);
    if (std::ranges::count(connections, false, &Connection::isEnding) < GetMaxConnections()) return true;
    const auto idlest = std::ranges::min_element(connections, {}, [](const Connection& connection) {
        return connection.isEnding ? kNotIdle : connection.idleSince.load();
    });
    if (idlest == connections.end() || idlest->isEnding || idlest->idleSince == kNotIdle) {
        isFull = true;
        if (!wasFull) {
            Welmo::Service::Logger::sDefaultLogger->Log(
                Welmo::LEVEL_WARNING, "%1 refuses new connections: %2 calls are in progress", path, connections.size());
        }
        return false;
    }
    idlest->isEnding = true;
    if (idlest->isSendingResponse) {
        idlest->channel.End();
    } else {
        idlest->channel.EndReading();  // a request that has just arrived is still handled
    }
    return true;
}

void SocketServer::State::Serve(Connections::iterator connection) {
    try {
        HandleRequests(*connection);
    } catch (const Welmo::ConnectionException& e) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_VERBOSE, "A connection on %1 failed: %2", path, e);
    } catch (const std::exception& e) {  // for example, there wasn't enough memory for a message
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Closing a connection on %1: %2", path, e);
    }
    // Declared before `guard`, so that the Thread object is destroyed only after the lock was released. A thread can
    // destroy its own Thread object: it continues until its function returns.
    std::unique_ptr<Thread> self;
    ScopedLock guard(lock);
    self = std::move(connection->thread);
    connections.erase(connection);
    guard.Unlock();
}

void SocketServer::State::HandleRequests(Connection& connection) {
    std::string message;
    while (true) {
        {
            ExternalWait wait(ExternalWait::ClientRequest);
            if (!connection.channel.Read(message)) return;
        }
        connection.idleSince = kNotIdle;
        activeRequests++;
        const Welmo::OnExit requestEnd([this] {
            if (--activeRequests > 0 || !isStopping) return;
            ScopedLock guard(lock);
            allHandled.Broadcast();
        });
        if (isStopping) return;
        const std::string response = handler(std::move(message));
        connection.isSendingResponse = true;
        connection.idleSince = Welmo::Clock::MonotonicMicros();
        connection.channel.Write(response);
        connection.isSendingResponse = false;
    }
}

void SocketServer::State::Stop() {
    constexpr std::int64_t kTimeoutMicros = 10'000'000;
    ScopedLock guard(lock);
    isStopping = true;
    listener.End();
    for (Connection& connection : connections) connection.channel.EndReading();
    const std::int64_t deadline = Welmo::Clock::MonotonicMicros() + kTimeoutMicros;
    while (activeRequests > 0 && allHandled.WaitFor(lock, deadline - Welmo::Clock::MonotonicMicros())) {
    }
    if (activeRequests > 0) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "%1 calls on %2 are still in progress",
                                                    activeRequests.load(), path);
    }
    for (Connection& connection : connections) connection.channel.End();
}

SocketServer::SocketServer(const std::string& path, Handler handler)
    : _state(new State(path, std::move(handler))), _acceptor("acceptor", [state = _state] { state->Accept(); }) {}

SocketServer::~SocketServer() { _state->Stop(); }

}  // namespace Ardel
