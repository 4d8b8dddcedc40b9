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
#include <system_error>
#include <utility>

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

constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::max();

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

        /// Returns the time (Clock::MonotonicMicros) since which the connection has been idle. If it isn't idle,
        /// returns a later time than now.
        std::int64_t GetIdleSince() const { return std::min(waitsSince.load(), responseDeadline.load()); }

        SocketChannel channel;
        std::unique_ptr<Thread> thread;
        /// The time at which the server began to wait for the next request, or kNever if it isn't waiting for one.
        std::atomic<std::int64_t> waitsSince{Welmo::Clock::MonotonicMicros()};
        /// The time until which the client should read the response that the server is sending, or kNever if the server
        /// isn't sending one.
        std::atomic<std::int64_t> responseDeadline{kNever};
        /// True if the server has told the connection to end. It may still handle a last request.
        std::atomic<bool> isEnding{false};
    };
    using Connections = std::list<Connection>;

    State(std::string socketPath, Handler requestHandler)
        : path(std::move(socketPath)), handler(std::move(requestHandler)), listener(path) {}

    const std::string path;
    const Handler handler;
    SocketListener listener;
    Welmo::System::MutexValue lock;
    Welmo::System::ConditionVariable allHandled;
    /// Signaled when a connection has ended, or when one that should end has received a last request.
    Welmo::System::ConditionVariable endingChanged;
    Connections connections GUARDED_BY(lock);
    bool isFull GUARDED_BY(lock) = false;
    // These two variables are atomic, because a lock would slow down concurrent calls. Each request increases
    // activeRequests before it checks isStopping, so Stop() doesn't miss any request.
    std::atomic<int> activeRequests{0};
    std::atomic<bool> isStopping{false};

    void Accept();
    void AddConnection(int descriptor);
    /// If there are too many connections, closes the one that has been idle longest, and waits until it has ended.
    /// Returns false if none is idle. Releases the lock while it waits.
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
            AddConnection(descriptor);
            continue;
        }
        if (isStopping) return;
        if (error == EINTR || error == ECONNABORTED) continue;
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Cannot accept a connection on %1: %2", path,
                                                    std::generic_category().message(error));
        if (!Welmo::Clock::Sleep(kRetryMicros)) return;
    }
}

void SocketServer::State::AddConnection(int descriptor) {
    Connections added;
    added.emplace_back(SocketChannel(descriptor));
    const auto connection = added.begin();
    ScopedLock guard(lock);
    if (!EvictIfFullLocked() || isStopping) return;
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
    while (std::ssize(connections) >= GetMaxConnections()) {
        const std::int64_t now = Welmo::Clock::MonotonicMicros();
        Connection* idlest = nullptr;
        std::int64_t idleSince = now + 1;
        for (Connection& connection : connections) {
            const std::int64_t since = connection.GetIdleSince();
            if (since >= idleSince) continue;
            idlest = &connection;
            idleSince = since;
        }
        if (idlest == nullptr) {
            isFull = true;
            if (!wasFull) {
                Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING,
                                                            "%1 refuses new connections: %2 calls are in progress",
                                                            path, connections.size());
            }
            return false;
        }
        idlest->isEnding = true;
        if (idlest->responseDeadline <= now) {
            idlest->channel.End();
        } else {
            idlest->channel.EndReading();  // a request that has just arrived is still handled
        }
        // If the connection has just received a last request, it may be busy for a long time, so close another one.
        if (idlest->GetIdleSince() <= now) endingChanged.Wait(lock);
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
    endingChanged.Broadcast();
    guard.Unlock();
}

void SocketServer::State::HandleRequests(Connection& connection) {
    constexpr std::int64_t kResponseMicros = 1'000'000;
    std::string message;
    while (true) {
        {
            ExternalWait wait(ExternalWait::ClientRequest);
            if (!connection.channel.Read(message)) return;
        }
        connection.waitsSince = kNever;
        if (connection.isEnding) {
            const ScopedLock guard(lock);
            endingChanged.Broadcast();
        }
        activeRequests++;
        const Welmo::OnExit requestEnd([this] {
            if (--activeRequests > 0 || !isStopping) return;
            ScopedLock guard(lock);
            allHandled.Broadcast();
        });
        if (isStopping) return;
        const std::string response = handler(std::move(message));
        connection.responseDeadline = Welmo::Clock::MonotonicMicros() + kResponseMicros;
        connection.channel.Write(response);
        connection.waitsSince = Welmo::Clock::MonotonicMicros();
        connection.responseDeadline = kNever;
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
