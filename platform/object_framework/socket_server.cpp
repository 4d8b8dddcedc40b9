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

/// The other half is for disks, databases and logs.
std::ptrdiff_t GetMaxConnections() {
    constexpr rlim_t kMax = 256;
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return static_cast<std::ptrdiff_t>(std::min(kMax, limit.rlim_cur / 2));
}

}  // namespace

/// Shared with the connections' threads, which may end after the server.
struct SocketServer::State : public Welmo::ObjectImpl {
    struct Connection {
        explicit Connection(SocketChannel connected) : channel(std::move(connected)) {}

        SocketChannel channel;
        std::unique_ptr<Thread> thread;
        bool isEnding = false;
        /// Since when the server waits for the client: for a question, or until it has taken its answer.
        std::atomic<std::int64_t> idleSince{Welmo::Clock::MonotonicMicros()};
        std::atomic<bool> isAnswered{false};  // and has yet to take the answer
    };
    using Connections = std::list<Connection>;

    State(std::string socketPath, Handler answerer)
        : path(std::move(socketPath)), handler(std::move(answerer)), listener(path) {}

    const std::string path;
    const Handler handler;
    SocketListener listener;
    Welmo::System::MutexValue lock;
    Welmo::System::ConditionVariable allAnswered;
    Connections connections GUARDED_BY(lock);
    bool isFull GUARDED_BY(lock) = false;
    // Without the lock, which all calls would meet at. Each question counts itself before it looks whether the server
    // stops, so the server misses none.
    std::atomic<int> answering{0};
    std::atomic<bool> isStopping{false};

    void Accept();
    void Connect(int descriptor);
    bool EvictLocked() REQUIRES(lock);
    void Serve(Connections::iterator connection);
    void AnswerQuestions(Connection& connection);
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
    if (isStopping || !EvictLocked()) return;
    connections.splice(connections.end(), added);
    try {
        connection->thread = std::make_unique<Thread>(
            "connection", [self = Welmo::Ref<State>(this), connection] { self->Serve(connection); });
    } catch (const std::exception& e) {
        connections.erase(connection);
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "No thread for a connection on %1: %2", path,
                                                    e);
    }
}

bool SocketServer::State::EvictLocked() {
    const bool wasFull = std::exchange(isFull, false);
    if (std::ranges::count(connections, false, &Connection::isEnding) < GetMaxConnections()) return true;
    const auto idlest = std::ranges::min_element(connections, {}, [](const Connection& connection) {
        return connection.isEnding ? kNotIdle : connection.idleSince.load();
    });
    if (idlest == connections.end() || idlest->isEnding || idlest->idleSince == kNotIdle) {
        isFull = true;
        if (!wasFull) {
            Welmo::Service::Logger::sDefaultLogger->Log(
                Welmo::LEVEL_WARNING, "%1 refuses connections: %2 calls are under way", path, connections.size());
        }
        return false;
    }
    idlest->isEnding = true;
    if (idlest->isAnswered) {
        idlest->channel.End();
    } else {
        idlest->channel.EndReading();  // a question that has just come is still answered
    }
    return true;
}

void SocketServer::State::Serve(Connections::iterator connection) {
    try {
        AnswerQuestions(*connection);
    } catch (const Welmo::ConnectionException& e) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_VERBOSE, "A connection on %1 ended: %2", path, e);
    } catch (const std::exception& e) {  // there was no memory for a message
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "A connection on %1 is ended: %2", path, e);
    }
    std::unique_ptr<Thread> self;  // outlives the lock: this thread goes on without it
    ScopedLock guard(lock);
    self = std::move(connection->thread);
    connections.erase(connection);
    guard.Unlock();
}

void SocketServer::State::AnswerQuestions(Connection& connection) {
    std::string message;
    while (true) {
        {
            ExternalWait wait(ExternalWait::ClientRequest);
            if (!connection.channel.Read(message)) return;
        }
        connection.idleSince = kNotIdle;
        answering++;
        const Welmo::OnExit answered([this] {
            if (--answering > 0 || !isStopping) return;
            ScopedLock guard(lock);
            allAnswered.Broadcast();
        });
        if (isStopping) return;
        const std::string answer = handler(std::move(message));
        connection.isAnswered = true;
        connection.idleSince = Welmo::Clock::MonotonicMicros();
        connection.channel.Write(answer);
        connection.isAnswered = false;
    }
}

void SocketServer::State::Stop() {
    constexpr std::int64_t kTimeoutMicros = 10'000'000;
    ScopedLock guard(lock);
    isStopping = true;
    listener.End();
    for (Connection& connection : connections) connection.channel.EndReading();
    const std::int64_t deadline = Welmo::Clock::MonotonicMicros() + kTimeoutMicros;
    while (answering > 0 && allAnswered.WaitFor(lock, deadline - Welmo::Clock::MonotonicMicros())) {
    }
    if (answering > 0) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "%1 calls on %2 are still under way",
                                                    answering.load(), path);
    }
    for (Connection& connection : connections) connection.channel.End();
}

SocketServer::SocketServer(const std::string& path, Handler handler)
    : _state(new State(path, std::move(handler))), _acceptor("acceptor", [state = _state] { state->Accept(); }) {}

SocketServer::~SocketServer() { _state->Stop(); }

}  // namespace Ardel
