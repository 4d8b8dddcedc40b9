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

/// Handles the error of a socket function. Throws ConnectionException if the connection has failed. Returns if the
/// caller should try again, because a signal interrupted the function or because its timeout has expired.
void HandleError() {
    if (errno != EINTR && errno != EAGAIN) ThrowSocketError("The connection failed", errno);
    Welmo::System::CheckForInterrupt();
}

/// A new socket, and the address that belongs to its path. The destructor closes the socket unless Take() was called.
class NewSocket {
public:
    explicit NewSocket(const std::string& path) : _descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        if (_descriptor < 0) ThrowSocketError("Cannot create a socket for " + path, errno);
        std::filesystem::path address = Welmo::System::RealPath(path);
        // An address has room for about 100 characters. If the path is longer, opens its folder, and uses the short
        // path "/proc/self/fd/N/NAME" instead.
        if (address.native().size() >= sizeof(_address.sun_path)) {
            _folder = ::open(address.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
            if (_folder >= 0)
                address = std::filesystem::path("/proc/self/fd") / std::to_string(_folder) / address.filename();
        }
        if (address.native().size() >= sizeof(_address.sun_path)) {
            const int error = _folder < 0 ? errno : ENAMETOOLONG;
            Close();
            ThrowSocketError("Cannot create a socket for " + path, error);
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
    int _folder = -1;  // the socket's folder, if the path is too long for an address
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
    if (!socket.Connect()) ThrowSocketError("Cannot connect to " + Welmo::System::RealPath(path), errno);
    ucred peer{};
    socklen_t size = sizeof(peer);
    ::getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
    // If a signal arrives just before a wait, it doesn't interrupt the wait. Reading therefore times out every second,
    // and HandleError() checks for signals.
    constexpr timeval kSignalCheckInterval{.tv_sec = 1, .tv_usec = 0};
    ::setsockopt(socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &kSignalCheckInterval, sizeof(kSignalCheckInterval));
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
    // Usually, the first call receives the whole message.
    char start[4096];
    std::uint32_t length = 0;
    std::size_t got = 0;
    while (got < sizeof(length)) {
        const std::size_t received = Receive(start + got, sizeof(start) - got);
        if (received == 0 && got == 0) return false;
        if (received == 0) throw Welmo::ConnectionException("The connection ended in the middle of a message");
        got += received;
    }
    std::memcpy(&length, start, sizeof(length));
    got -= sizeof(length);
    if (length > kMaxMessageSize || got > length) {
        throw Welmo::ConnectionException("The other side sent an invalid message");
    }
    message.assign(start + sizeof(length), got);
    // Allocates memory only as data arrives. Otherwise, a client could make this process allocate a lot of memory by
    // announcing a long message.
    constexpr std::size_t kStep = std::size_t{1} << 20;
    while (got < length) {
        message.resize(std::min<std::size_t>(length, got + kStep));
        while (got < message.size()) {
            const std::size_t received = Receive(message.data() + got, message.size() - got);
            if (received == 0) throw Welmo::ConnectionException("The connection ended in the middle of a message");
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

/// Locks a file next to the socket, and returns its descriptor. Only the process that holds the lock may serve the
/// socket. Throws ConnectionException if this process or another one already serves it.
///
/// The kernel releases the lock when the process ends. Forked processes don't inherit it. The file is never deleted:
/// otherwise, one process could hold the lock of the deleted file, and another one the lock of a new file.
int LockSocket(const std::string& path) {
    // This check must come first. If this process already holds the lock, opening and closing the file again would
    // release it.
    if (IsServedHere(path)) throw Welmo::ConnectionException("This process already serves " + path);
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
    // Deletes the socket that a killed process left behind.
    struct stat status{};
    if (::lstat(realPath.c_str(), &status) == 0 && S_ISSOCK(status.st_mode)) ::unlink(realPath.c_str());
    // The new file gets its permissions from the socket. They are set before the file is created, so other users can
    // never open it.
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
