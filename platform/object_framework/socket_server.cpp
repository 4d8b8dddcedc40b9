#include "platform/object_framework/socket_server.h"

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <list>
#include <memory>

#include "platform/object_framework/socket_channel.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"

namespace Ardel {

using Welmo::System::OutsideWait;
using Welmo::System::ScopedLock;
using Welmo::System::Thread;

/// Shared with the connections' threads, which may end after the server.
struct SocketServer::State : public Welmo::ObjectImpl {
    struct Connection {
        SocketChannel channel;
        std::unique_ptr<Thread> thread;
    };
    using Connections = std::list<Connection>;

    State(std::string socketPath, Handler answerer)
        : path(std::move(socketPath)), handler(std::move(answerer)), listener(ListenOnSocket(path)) {}
    ~State() override { ::close(listener); }

    const std::string path;
    const Handler handler;
    const int listener;
    Welmo::System::MutexValue lock;
    Welmo::System::ConditionVariable allAnswered;
    Connections connections GUARDED_BY(lock);
    // Without the lock, which all calls would meet at. Each question counts itself before it looks whether the server
    // stops, so the server misses none.
    std::atomic<int> answering{0};
    std::atomic<bool> isStopping{false};

    void Accept();
    void Connect(int descriptor);
    void Serve(Connections::iterator connection);
    void AnswerQuestions(SocketChannel& channel);
    void Stop();
};

void SocketServer::State::Accept() {
    constexpr std::int64_t kRetryMicros = 1'000'000;
    while (true) {
        int descriptor = 0;
        int error = 0;
        {
            OutsideWait wait(OutsideWait::Question);
            descriptor = ::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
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
    SocketChannel channel(descriptor);
    ScopedLock guard(lock);
    if (isStopping) return;
    const auto connection = connections.insert(connections.end(), Connection{std::move(channel), nullptr});
    try {
        connection->thread = std::make_unique<Thread>(
            "connection", [self = Welmo::Ref<State>(this), connection] { self->Serve(connection); });
    } catch (const std::exception& e) {
        connections.erase(connection);
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "No thread for a connection on %1: %2", path,
                                                    e);
    }
}

void SocketServer::State::Serve(Connections::iterator connection) {
    try {
        AnswerQuestions(connection->channel);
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

void SocketServer::State::AnswerQuestions(SocketChannel& channel) {
    std::string message;
    while (true) {
        {
            OutsideWait wait(OutsideWait::Question);
            if (!channel.Read(message)) return;
        }
        answering++;
        const Welmo::OnExit answered([this] {
            if (--answering > 0 || !isStopping) return;
            ScopedLock guard(lock);
            allAnswered.Broadcast();
        });
        if (isStopping) return;
        channel.Write(handler(std::move(message)));
    }
}

void SocketServer::State::Stop() {
    constexpr std::int64_t kPatienceMicros = 10'000'000;
    ScopedLock guard(lock);
    isStopping = true;
    ::shutdown(listener, SHUT_RDWR);  // ends the waiting for connections
    for (Connection& connection : connections) connection.channel.EndReading();
    const std::int64_t deadline = Welmo::Clock::MonotonicMicros() + kPatienceMicros;
    while (answering > 0 && allAnswered.WaitFor(lock, deadline - Welmo::Clock::MonotonicMicros())) {
    }
    if (answering > 0) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "%1 calls on %2 are still under way",
                                                    answering.load(), path);
    }
    for (Connection& connection : connections) connection.channel.End();
}

SocketServer::SocketServer(const std::string& path, Handler handler)
    : _path(path),
      _state(new State(path, std::move(handler))),
      _acceptor("acceptor", [state = _state] { state->Accept(); }) {}

SocketServer::~SocketServer() {
    ::unlink(Welmo::System::RealPath(_path).c_str());
    _state->Stop();
}

}  // namespace Ardel
