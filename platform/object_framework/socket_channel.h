// Connections over Unix sockets. Each message consists of its length in four bytes, in the machine's byte order, and a
// text.
#pragma once

#include <cstddef>
#include <string>

namespace Ardel {

/// The maximum length of a message in bytes. Longer messages are neither sent nor accepted.
inline constexpr std::size_t kMaxMessageSize = std::size_t{64} << 20;

/// One side of a connection over a Unix socket. The client sends a request, and waits for the response before it sends
/// the next one. The destructor closes the connection.
///
/// All functions throw ConnectionException if the connection fails. If a signal interrupts a wait, they call
/// CheckForInterrupt(), which may throw another exception.
class SocketChannel {
public:
    explicit SocketChannel(int descriptor) : _descriptor(descriptor) {}
    ~SocketChannel();
    SocketChannel(SocketChannel&& other) noexcept;
    SocketChannel& operator=(SocketChannel&& other) noexcept;

    static SocketChannel Connect(const std::string& path);

    void Write(const std::string& message);
    /// Waits for a message. Returns false if the other side has closed the connection instead.
    bool Read(std::string& message);
    /// Returns true if the connection is still open and no message has arrived.
    bool IsIdle() const;
    /// Returns true if this process is both the client and the server of the connection. Always returns false on the
    /// server's side.
    bool IsToThisProcess() const { return _isToThisProcess; }
    /// Stops receiving messages. Read() still returns the messages that have already arrived, and then returns false,
    /// even if another thread is waiting in it. Messages can still be sent.
    void EndReading();
    /// Ends the connection in both directions, even if another thread is using it.
    void End();

private:
    std::size_t Receive(char* data, std::size_t size);

    int _descriptor;
    bool _isToThisProcess = false;
};

/// A Unix socket that waits for connections. Only one process at a time can listen on the same path. The destructor
/// deletes the socket's file.
class SocketListener {
public:
    /// Creates the socket. From the beginning, only root and the user of this process can open it. Throws
    /// ConnectionException if a process already listens on this path.
    explicit SocketListener(const std::string& path);
    ~SocketListener();
    SocketListener(const SocketListener&) = delete;
    SocketListener& operator=(const SocketListener&) = delete;

    int Get() const { return _descriptor; }
    /// Stops waiting for connections, and lets other processes listen on the path.
    void End();

private:
    const std::string _path;
    int _lock = -1;
    int _descriptor = -1;
};

}  // namespace Ardel
