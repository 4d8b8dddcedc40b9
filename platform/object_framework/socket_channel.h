// Messages over a Unix socket. Each is a length of four bytes and a text.
#pragma once

#include <cstddef>
#include <string>

namespace Ardel {

/// Longer ones are neither sent nor accepted.
inline constexpr std::size_t kMaxMessageSize = std::size_t{64} << 20;

/// A connected socket, which it closes at its end. One question is under way at a time: the two sides take turns.
/// All failures raise ConnectionException. A signal may end a wait with an exception of its handler's.
class SocketChannel {
public:
    explicit SocketChannel(int descriptor) : _descriptor(descriptor) {}
    ~SocketChannel();
    SocketChannel(SocketChannel&& other) noexcept;
    SocketChannel& operator=(SocketChannel&& other) noexcept;

    static SocketChannel Connect(const std::string& path);

    void Write(const std::string& message);
    /// Waits for a message. False when the other side has closed the connection instead of sending one.
    bool Read(std::string& message);
    /// Neither closed by the other side nor with anything to read.
    bool IsIdle() const;
    /// True when the other end belongs to this process too.
    bool IsToThisProcess() const { return _isToThisProcess; }
    /// Lets a reader, in any thread, see the end of the connection; writing still works.
    void EndReading();
    void End();

private:
    std::size_t Receive(char* data, std::size_t size);

    int _descriptor;
    bool _isToThisProcess = false;
};

/// A socket that listens on a path of its own: at most one process does, and it leaves no file of the socket behind.
class SocketListener {
public:
    /// Only this user can open the socket, from its first moment. Raises ConnectionException when it is served already.
    explicit SocketListener(const std::string& path);
    ~SocketListener();
    SocketListener(const SocketListener&) = delete;
    SocketListener& operator=(const SocketListener&) = delete;

    int Get() const { return _descriptor; }
    /// Ends the waiting for connections and gives the path free.
    void End();

private:
    const std::string _path;
    int _lock = -1;
    int _descriptor = -1;
};

}  // namespace Ardel
