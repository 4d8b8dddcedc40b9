#include "platform/object_framework/socket_channel.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/uio.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <system_error>
#include <utility>

#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"

namespace Ardel {

namespace {

[[noreturn]] void ThrowSocketError(const std::string& what, int error) {
    throw Welmo::ConnectionException(what + ": " + std::generic_category().message(error));
}

/// Returns when the socket is whole and only a signal, or the time to look for one, came in between.
void HandleError() {
    if (errno != EINTR && errno != EAGAIN) ThrowSocketError("The connection broke", errno);
    Welmo::System::AskInterrupt();
}

/// Moves the descriptor's ownership to the caller only when nothing failed.
class NewSocket {
public:
    explicit NewSocket(const std::string& path) : _descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        if (_descriptor < 0) ThrowSocketError("No socket for " + path, errno);
        std::filesystem::path address = Welmo::System::RealPath(path);
        if (address.native().size() >= sizeof(_address.sun_path)) {  // its folder has a short name once it is open
            _folder = ::open(address.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
            if (_folder >= 0)
                address = std::filesystem::path("/proc/self/fd") / std::to_string(_folder) / address.filename();
        }
        if (address.native().size() >= sizeof(_address.sun_path)) {
            const int error = _folder < 0 ? errno : ENAMETOOLONG;
            Close();
            ThrowSocketError("No socket for " + path, error);
        }
        _address.sun_family = AF_UNIX;
        std::copy(address.native().begin(), address.native().end(), _address.sun_path);
    }
    ~NewSocket() { Close(); }
    NewSocket(const NewSocket&) = delete;
    NewSocket& operator=(const NewSocket&) = delete;

    int Get() const { return _descriptor; }
    int Take() { return std::exchange(_descriptor, -1); }
    bool Connect() const { return ::connect(_descriptor, GetAddress(), sizeof(_address)) == 0; }
    bool Bind() const { return ::bind(_descriptor, GetAddress(), sizeof(_address)) == 0; }

private:
    const sockaddr* GetAddress() const { return reinterpret_cast<const sockaddr*>(&_address); }
    void Close() const {
        for (const int descriptor : {_descriptor, _folder}) {
            if (descriptor >= 0) ::close(descriptor);
        }
    }

    int _descriptor;
    int _folder = -1;  // open while the socket is reached through it
    sockaddr_un _address{};
};

}  // namespace

SocketChannel::~SocketChannel() {
    if (_descriptor >= 0) ::close(_descriptor);
}

SocketChannel::SocketChannel(SocketChannel&& other) noexcept
    : _descriptor(std::exchange(other._descriptor, -1)), _isToThisProcess(other._isToThisProcess) {}

SocketChannel& SocketChannel::operator=(SocketChannel&& other) noexcept {
    std::swap(_descriptor, other._descriptor);
    std::swap(_isToThisProcess, other._isToThisProcess);
    return *this;
}

SocketChannel SocketChannel::Connect(const std::string& path) {
    NewSocket socket(path);
    if (!socket.Connect()) ThrowSocketError("Nobody answers on " + path, errno);
    ucred peer{};
    socklen_t size = sizeof(peer);
    ::getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
    // A signal that comes just before a wait doesn't interrupt it.
    constexpr timeval kLookForSignals{.tv_sec = 1, .tv_usec = 0};
    ::setsockopt(socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &kLookForSignals, sizeof(kLookForSignals));
    SocketChannel channel(socket.Take());
    channel._isToThisProcess = peer.pid == ::getpid();
    return channel;
}

void SocketChannel::Write(const std::string& message) {
    auto length = static_cast<std::uint32_t>(message.size());
    iovec parts[] = {{&length, sizeof(length)}, {const_cast<char*>(message.data()), message.size()}};
    msghdr header{};
    header.msg_iov = parts;
    header.msg_iovlen = 2;
    while (header.msg_iovlen > 0) {
        const ssize_t sent = ::sendmsg(_descriptor, &header, MSG_NOSIGNAL);
        if (sent < 0) {
            HandleError();
            continue;
        }
        auto left = static_cast<std::size_t>(sent);
        while (header.msg_iovlen > 0 && left >= header.msg_iov->iov_len) {
            left -= header.msg_iov->iov_len;
            header.msg_iov++;
            header.msg_iovlen--;
        }
        if (header.msg_iovlen > 0) {
            header.msg_iov->iov_base = static_cast<char*>(header.msg_iov->iov_base) + left;
            header.msg_iov->iov_len -= left;
        }
    }
}

std::size_t SocketChannel::Receive(char* data, std::size_t size) {
    while (true) {
        const ssize_t received = ::recv(_descriptor, data, size, 0);
        if (received >= 0) return static_cast<std::size_t>(received);
        HandleError();
    }
}

bool SocketChannel::Read(std::string& message) {
    // Most messages come whole with the first call.
    char start[4096];
    std::uint32_t length = 0;
    std::size_t got = 0;
    while (got < sizeof(length)) {
        const std::size_t received = Receive(start + got, sizeof(start) - got);
        if (received == 0 && got == 0) return false;
        if (received == 0) throw Welmo::ConnectionException("The connection broke within a message");
        got += received;
    }
    std::memcpy(&length, start, sizeof(length));
    got -= sizeof(length);
    if (length > kMaxMessageSize || got > length) {
        throw Welmo::ConnectionException("The other side does not keep to the protocol");
    }
    message.assign(start + sizeof(length), got);
    // Memory is taken for what has come, and not for what was announced.
    constexpr std::size_t kStep = std::size_t{1} << 20;
    while (got < length) {
        message.resize(std::min<std::size_t>(length, got + kStep));
        while (got < message.size()) {
            const std::size_t received = Receive(message.data() + got, message.size() - got);
            if (received == 0) throw Welmo::ConnectionException("The connection broke within a message");
            got += received;
        }
    }
    return true;
}

bool SocketChannel::IsIdle() const {
    char byte = 0;
    return ::recv(_descriptor, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN;
}

void SocketChannel::EndReading() { ::shutdown(_descriptor, SHUT_RD); }
void SocketChannel::End() { ::shutdown(_descriptor, SHUT_RDWR); }

namespace {

bool IsServedHere(const std::string& path) {
    try {
        return SocketChannel::Connect(path).IsToThisProcess();
    } catch (const Welmo::ConnectionException&) {
        return false;
    }
}

/// The lock of a file beside the socket decides who serves it. The kernel gives it back at the process's end, and
/// forked processes don't share it. The file stays: whoever deleted it could let two others each lock one of their own.
int LockSocket(const std::string& path) {
    // Closing the file a second time would give this process's lock back.
    if (IsServedHere(path)) throw Welmo::ConnectionException("This process serves " + path + " already");
    const std::string file = Welmo::System::RealPath(path) + ".lock";
    const int descriptor = ::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (descriptor < 0) ThrowSocketError("Cannot serve " + path, errno);
    struct flock lock{};
    lock.l_type = F_WRLCK;
    if (::fcntl(descriptor, F_SETLK, &lock) == 0) return descriptor;
    const int error = errno;
    ::close(descriptor);
    if (error != EACCES && error != EAGAIN) ThrowSocketError("Cannot serve " + path, error);
    throw Welmo::ConnectionException("Another process serves " + path);
}

}  // namespace

SocketListener::SocketListener(const std::string& path) : _path(path) {
    const std::string realPath = Welmo::System::RealPath(path);
    NewSocket socket(path);
    _lock = LockSocket(path);
    Welmo::OnExit unlock([this] { ::close(_lock); });
    // What a process left behind that has ended.
    struct stat status{};
    if (::lstat(realPath.c_str(), &status) == 0 && S_ISSOCK(status.st_mode)) ::unlink(realPath.c_str());
    // The file takes its mode from the socket, so it is closed to others before it can be seen.
    if (::fchmod(socket.Get(), S_IRUSR | S_IWUSR) != 0 || !socket.Bind() || ::listen(socket.Get(), SOMAXCONN) != 0) {
        ThrowSocketError("Cannot serve " + path, errno);
    }
    _descriptor = socket.Take();
    unlock.Dismiss();
}

SocketListener::~SocketListener() {
    End();
    ::close(_descriptor);
}

void SocketListener::End() {
    if (_lock < 0) return;
    ::unlink(Welmo::System::RealPath(_path).c_str());
    ::close(std::exchange(_lock, -1));
    ::shutdown(_descriptor, SHUT_RDWR);
}

}  // namespace Ardel
