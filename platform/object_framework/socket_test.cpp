/*
 * Tests calls over a Unix socket, partly through a stub and partly with raw bytes. The Socket
 * fixture registers a painter and prepares a stub that reaches it through the adapter, but nothing
 * can be called until Listen() has run. Raw clients come from Connect() and send a four-byte
 * length followed by the text of a call. FullSocket listens by itself and occupies 255 connections
 * with calls that don't return until its destructor runs, so its tests compete for the last
 * connection.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <latch>
#include <semaphore>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/call_text.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/object_framework/socket_channel.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"

namespace {

using Ardel::Array;
using Ardel::DataArray;
using Welmo::ConnectionException;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

class Socket : public testing::Test {
protected:
    // Doesn't listen yet, because some tests first change the umask, install a simulated clock or
    // make a call without a server. The adapter may therefore exist before its socket does.
    Socket() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        server->Register(painter.Get());
        stub = new Sample::PainterStub(painter->_GetRef(), adapter.Get(), nullptr);
    }
    // Some tests have already stopped the server, so a second Stop() must do no harm. Stop()
    // removes the socket's file, but the lock file beside it remains and is deleted here.
    ~Socket() override {
        server->Stop();
        ::unlink((path + ".lock").c_str());
    }

    sockaddr_un GetAddress() const {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        // copy() doesn't append a null character. The terminator comes from the zero-initialized
        // address, so the path must be shorter than `sun_path`.
        path.copy(address.sun_path, path.size());
        return address;
    }

    int Connect() const {
        const int descriptor = ::socket(AF_UNIX, SOCK_STREAM, 0);
        // If the server neither answers nor closes the connection, recv() fails after 10 s instead
        // of blocking the test forever.
        const timeval timeout{.tv_sec = 10, .tv_usec = 0};
        ::setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof(timeout));
        const sockaddr_un address = GetAddress();
        EXPECT_EQ(::connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
        return descriptor;
    }

    // The length is a separate parameter, so that tests can announce a wrong one. It is written in
    // the byte order of the machine.
    static std::string Frame(std::uint32_t length, const std::string& text) {
        return std::string(reinterpret_cast<const char*>(&length), sizeof(length)) + text;
    }

    // If the server has closed the connection, MSG_NOSIGNAL turns the signal that would kill the
    // test into an error.
    static void Write(int descriptor, const std::string& bytes) {
        EXPECT_EQ(::send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL), static_cast<ssize_t>(bytes.size()));
    }

    /// Returns the next `size` bytes that the server sends, or fewer if it closes the connection.
    static std::string Read(int descriptor, std::size_t size = SIZE_MAX) {
        std::string bytes;
        char buffer[4096];
        while (bytes.size() < size) {
            // Never asks for more than is missing, so that the following bytes stay in the socket.
            // ReadLength() depends on this: it takes four bytes and leaves the message for the
            // next Read().
            const ssize_t got = ::recv(descriptor, buffer, std::min(sizeof(buffer), size - bytes.size()), 0);
            EXPECT_GE(got, 0) << "The server neither sent anything nor closed the connection";
            if (got <= 0) break;
            bytes.append(buffer, static_cast<std::size_t>(got));
        }
        return bytes;
    }

    /// Sends the bytes without changes. Returns everything that the server sends before it closes the connection.
    std::string Send(const std::string& bytes) const {
        const int descriptor = Connect();
        Write(descriptor, bytes);
        ::shutdown(descriptor, SHUT_WR);
        // Ends when the server closes the connection. It does so because the shutdown above tells
        // it that no further request will follow.
        std::string response = Read(descriptor);
        ::close(descriptor);
        return response;
    }

    const std::string path = testing::TempDir() + "socket_test." + std::to_string(getpid());
    Ardel::AdapterServer* const server = Ardel::GetAdapterServer();
    const Ref<Sample::PainterImpl> painter{new Sample::PainterImpl("painter")};
    const Ref<Ardel::SocketAdapter> adapter{new Ardel::SocketAdapter(path)};
    Ref<Sample::PainterStub> stub;
};

TEST_F(Socket, IsPrivateAndHasOneServer) {
    // Without a mask, the file's permissions depend on the server alone. Otherwise a strict umask
    // of the user could hide that the server doesn't restrict them.
    const mode_t mask = ::umask(0);
    server->Listen(path);
    ::umask(mask);
    struct stat status{};
    ASSERT_EQ(::stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777U, 0600U);
    EXPECT_THROW(server->Listen(path), ConnectionException);
    EXPECT_EQ(stub->ReturnText("still served"), "still served");
    server->Stop();
    EXPECT_NE(::stat(path.c_str(), &status), 0);
    EXPECT_THROW(server->Listen("/no/such/folder/socket"), ConnectionException);
    // Here the file name itself is too long for a socket address. In SupportsLongPaths, only the
    // folders are long.
    EXPECT_THROW(server->Listen(testing::TempDir() + std::string(200, 'x')), ConnectionException);
}

TEST_F(Socket, SupportsLongPaths) {
    const std::filesystem::path folder = path + ".folder";
    // More than 200 characters, whereas `sun_path` holds 108 on Linux. The fixture's adapter is
    // bound to the short path, so this test needs its own client.
    const std::string deep = folder / std::string(100, 'a') / std::string(100, 'b') / "socket";
    std::filesystem::create_directories(std::filesystem::path(deep).parent_path());
    server->Listen(deep);
    EXPECT_THROW(server->Listen(deep), ConnectionException);
    const Ref<Ardel::SocketAdapter> client(new Ardel::SocketAdapter(deep));
    EXPECT_EQ(Sample::PainterStub(painter->_GetRef(), client.Get(), nullptr).ReturnText("served"), "served");
    server->Stop();
    EXPECT_FALSE(std::filesystem::exists(deep));
    std::filesystem::remove_all(folder);
}

TEST_F(Socket, CanBeServedAgainAfterAStopOrACrash) {
    EXPECT_THROW(stub->ReturnNothing(), ConnectionException);
    server->Listen(path);
    stub->ReturnNothing();
    server->Stop();
    EXPECT_THROW(stub->ReturnNothing(), ConnectionException);
    // A killed process leaves its socket file behind. The server must be able to replace it.
    const int staleSocket = ::socket(AF_UNIX, SOCK_STREAM, 0);
    const sockaddr_un address = GetAddress();
    // bind() creates the file, and close() doesn't delete it. As bind() fails if the file exists,
    // this also checks that Stop() has removed the previous one.
    ASSERT_EQ(::bind(staleSocket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
    ::close(staleSocket);
    server->Listen(path);
    stub->ReturnNothing();
}

TEST_F(Socket, IsServedByOnlyOneProcess) {
    for (int round = 0; round < 20; round++) {
        int start[2];
        int outcomes[2];
        // pipe() returns 0 or -1, so the sum is 0 only if both succeeded.
        ASSERT_EQ(::pipe(start) + ::pipe(outcomes), 0);
        std::vector<pid_t> processes(8);
        for (pid_t& process : processes) {
            process = ::fork();
            if (process != 0) continue;
            // read() reports the end of the pipe only when no process holds its write end any
            // more. So each child must close its own copy, too. Then all children start at the
            // same moment, when the parent closes the last one.
            char byte = 0;
            ::close(start[1]);
            [[maybe_unused]] ssize_t done = ::read(start[0], &byte, 1);  // returns when the parent closes the pipe
            try {
                // The winner keeps the listener until it is killed, so that a slower process can't
                // take over the path and count as a second winner.
                const Ardel::SocketListener listener(path);
                done = ::write(outcomes[1], "1", 1);
                while (true) ::pause();
            } catch (const ConnectionException&) {
                // _exit() skips the destructor of the fixture, which would delete the lock file
                // while the other processes compete for it.
                done = ::write(outcomes[1], "0", 1);
                ::_exit(0);
            }
        }
        ::close(start[0]);
        ::close(start[1]);
        // Each child reports one character, so eight reads wait for all of them. For example,
        // "00100000" means that the third report came from the only winner.
        std::string served(processes.size(), ' ');
        for (char& outcome : served) ASSERT_EQ(::read(outcomes[0], &outcome, 1), 1);
        EXPECT_EQ(std::ranges::count(served, '1'), 1) << served;
        for (const pid_t process : processes) {
            ::kill(process, SIGKILL);  // the next round must work with the files that it leaves behind
            ::waitpid(process, nullptr, 0);
        }
        ::close(outcomes[0]);
        ::close(outcomes[1]);
    }
}

TEST_F(Socket, SendsLongMessagesUpToALimit) {
    server->Listen(path);
    const std::string text(5'000'000, 'x');
    EXPECT_EQ(stub->ReturnText(text), text);
    std::string tooLong;
    tooLong.resize(70'000'000, 'x');
    // A message that is too long must fail as a fault, and must not spoil the adapter for the next
    // call. The limit is somewhere between the two sizes.
    EXPECT_THROW(stub->ReturnText(tooLong), Ardel::RuntimeFault::Exception);
    EXPECT_EQ(stub->ReturnText("short"), "short");
}

TEST_F(Socket, SurvivesInvalidRequests) {
    server->Listen(path);
    // None of these five gets a response: no bytes, half a length, 9 bytes instead of 100, a huge
    // length without any text, and 6 bytes instead of 3.
    EXPECT_EQ(Send(""), "");
    EXPECT_EQ(Send("ab"), "");
    EXPECT_EQ(Send(Frame(100, "truncated")), "");
    EXPECT_EQ(Send(Frame(0xFFFFFFFF, "")), "");
    EXPECT_EQ(Send(Frame(3, "longer")), "");
    // These lengths are correct and only the contents are wrong, so the server can answer with a
    // fault.
    for (const std::string text : {"", "no call", "<call/>", "<other><argument/></other>"}) {
        EXPECT_NE(Send(Frame(static_cast<std::uint32_t>(text.size()), text)).find("<fault type="), std::string::npos);
    }
    EXPECT_EQ(stub->ReturnText("still served"), "still served");
}

TEST_F(Socket, LimitsTheContentsOfRequests) {
    server->Listen(path);
    const Ref<DataArray<Sample::Tag>> tags(new DataArray<Sample::Tag>);
    // The loop includes 100,000, so the array has 100,001 elements, which is too many for a
    // request.
    for (int i = 0; i <= 100'000; i++) tags->push_back(Ref<Sample::Tag>(new Sample::Tag));
    Ref<DataArray<Sample::Tag>> returnedTags;
    EXPECT_THROW(stub->ReturnTags(tags.Get(), returnedTags), Ardel::RuntimeFault::Exception);
    const Ref<Array<std::string>> texts(new Array<std::string>);
    texts->resize(500'001);
    Ref<Array<std::string>> returnedTexts;
    EXPECT_THROW(stub->ReturnTexts(texts.Get(), returnedTexts), Ardel::RuntimeFault::Exception);

    // The server checks the user and the object before it creates any arguments. These calls therefore fail for other
    // reasons than the limit.
    const Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
    context->Set("realUser", new Ardel::Primitive<std::string>("stranger"));
    stub->_SetRequestContext(context.Get());
    EXPECT_THROW(stub->ReturnTags(tags.Get(), returnedTags), Ardel::Fault::AccessDenied::Exception);
    // Must come after the check for AccessDenied, which needs a registered painter.
    server->Unregister(painter.Get());
    EXPECT_THROW(stub->ReturnTags(tags.Get(), returnedTags), Ardel::Fault::ManagedObjectNotFound::Exception);

    // Responses aren't limited in this way.
    EXPECT_TRUE(tags->_IsEqual(Ardel::ReadResponse(Ardel::WriteResult(tags.Get())).Get(), false));
    EXPECT_TRUE(texts->_IsEqual(Ardel::ReadResponse(Ardel::WriteResult(texts.Get())).Get(), false));
}

TEST_F(Socket, ClosesTheLongestIdleConnectionsWhenThereAreTooMany) {
    server->Listen(path);
    // The server also limits itself to half of the file descriptors, so this number is right only
    // if the process may open at least 512.
    constexpr std::size_t kMaxConnections = 256;
    constexpr std::size_t kExcess = 10;
    std::vector<int> clients;
    while (clients.size() < kMaxConnections + kExcess) clients.push_back(Connect());
    stub->ReturnNothing();  // needs a connection, too, so one more of the others is closed
    char byte = 0;
    // None of these clients sends a request, so the oldest connection has been idle longest. The
    // 266 clients push out numbers 0 to 9, and the stub pushes out number 10. recv() returns 0 for
    // a closed connection.
    for (std::size_t i = 0; i <= kExcess; i++) ASSERT_EQ(::recv(clients[i], &byte, 1, 0), 0);
    for (std::size_t i = kExcess + 1; i < clients.size(); i++) {
        // An open connection without data gives -1, a closed one 0. Clients 11 to 265 remain,
        // which makes 256 connections together with the stub's.
        EXPECT_EQ(::recv(clients[i], &byte, 1, MSG_DONTWAIT), -1) << i;
    }
    for (const int client : clients) ::close(client);
}

/// A server that has only a single connection left for clients that aren't waiting for a response.
class FullSocket : public Socket {
protected:
    FullSocket() {
        server->Listen(path);
        // Runs on the server's threads, for ReturnNothing. The tests of this class call ReturnText
        // instead, because another ReturnNothing would block, too, and would count the latch down
        // below zero.
        painter->work = [this] {
            _allBusy.count_down();
            _end.wait();
        };
        for (int& client : _busyClients) {
            client = Connect();
            Write(client, MakeRequest("ReturnNothing", ""));
        }
        // Until a request is being handled, its connection may count as idle and could be closed
        // in favor of a new client. So the tests may begin only when all 255 calls have started.
        _allBusy.wait();
    }
    // The calls must be released first, or Stop() would wait for them until its timeout. The
    // server is stopped here and not only in the base class, because the calls use the latches,
    // which no longer exist when the base destructor runs.
    ~FullSocket() override {
        _end.count_down();
        server->Stop();
        for (const int client : _busyClients) ::close(client);
    }

    // The argument is inserted without escaping, so it must not contain markup. An empty one is
    // left out completely.
    static std::string MakeRequest(const std::string& method, const std::string& argument) {
        const std::string text = "<call><object>painter</object><method>" + method + "</method>" +
                                 (argument.empty() ? "" : "<argument type=\"string\">" + argument + "</argument>") +
                                 "</call>";
        return Frame(static_cast<std::uint32_t>(text.size()), text);
    }

    /// Waits for a response, and returns its length.
    static std::size_t ReadLength(int descriptor) {
        // Remains 0 if the server closes the connection without a response.
        std::uint32_t length = 0;
        Read(descriptor, sizeof(length)).copy(reinterpret_cast<char*>(&length), sizeof(length));
        return length;
    }

    /// Moves the time forward by at least a second. A simulated clock can't do this alone, because the server's threads
    /// wait for clients that don't read. But each simulated clock starts at the next whole second, and the real clock
    /// continues there.
    static void SkipASecond() {
        // One clock may skip only a fraction of a second. For example, at 10.9 s the first one
        // starts at 11 s and the second one at 12 s, which is 1.1 s later.
        for (int i = 0; i < 2; i++) const SimulatedClock clock;
    }

    /// The response to this request is too long for the socket's buffer, so the server has to wait until the client
    /// reads it.
    const std::string longRequest = MakeRequest("ReturnText", std::string(5'000'000, 'x'));

private:
    std::array<int, 255> _busyClients{};
    // Must match the number of busy clients. With a larger count, the constructor would never
    // return.
    std::latch _allBusy{255};
    std::latch _end{1};
};

TEST_F(FullSocket, GivesClientsASecondToReadAResponse) {
    const int reader = Connect();
    Write(reader, longRequest);
    // Once the length has arrived, the server is writing the response, and the client's second has
    // begun. During that second the connection isn't idle, so the next client is refused.
    const std::size_t length = ReadLength(reader);
    const int refused = Connect();
    EXPECT_EQ(Read(refused), "");
    EXPECT_EQ(Read(reader, length).size(), length);

    Write(reader, longRequest);
    ReadLength(reader);
    SkipASecond();
    // The reader's time is over, so the server closes its connection to make room for the stub.
    // The reader then gets only the part of the response that was already in the buffer.
    EXPECT_EQ(stub->ReturnText("served"), "served");
    EXPECT_LT(Read(reader).size(), length);
    ::close(reader);
    ::close(refused);
}

// The hook below captures nothing, so it shares its state with the test through these globals.
std::atomic<bool> sHoldNext{false};
std::binary_semaphore sIsHeld{0};
std::binary_semaphore sContinue{0};

TEST_F(FullSocket, ClosesAConnectionThatReceivedALastRequest) {
    const int client = Connect();
    Write(client, MakeRequest("ReturnText", "accepted"));
    // Reads the whole response, so that the connection is idle again and the next bytes are the
    // length of the second response.
    Read(client, ReadLength(client));

    // The server's thread has received the request, but hasn't begun to handle it when the server decides to close the
    // connection.
    Welmo::System::SetWaitHooks(nullptr, [] {
        // exchange() lets only one call pass, so a single thread is held. Later calls return at
        // once.
        if (!sHoldNext.exchange(false)) return;
        sIsHeld.release();
        sContinue.acquire();
    });
    sHoldNext = true;
    Write(client, longRequest);
    sIsHeld.acquire();
    // The held connection still counts as idle, so the server chooses it and ends its reading
    // side. From then on send() fails, even without data, which shows the loop below that the
    // thread may continue.
    const int refused = Connect();
    while (::send(client, "", 0, MSG_NOSIGNAL) == 0) std::this_thread::yield();
    sContinue.release();
    EXPECT_EQ(Read(refused), "") << "The old connection must count while it exists";

    // The last request is still answered. But the client doesn't read the response in time, so the
    // connection is closed for the stub after all.
    const std::size_t length = ReadLength(client);
    SkipASecond();
    EXPECT_EQ(stub->ReturnText("served"), "served");
    EXPECT_LT(Read(client).size(), length);
    ::close(client);
    ::close(refused);
}

TEST_F(Socket, UsesNewConnectionsInAForkedProcess) {
    server->Listen(path);
    std::set<pthread_t> connections;
    // The server's threads exist only in the parent, so calls of the child are recorded here, too.
    // One thread serves one connection, so the number of threads is the number of connections. The
    // set needs no lock, because the calls follow one another.
    painter->work = [&] { connections.insert(::pthread_self()); };
    stub->ReturnNothing();
    const auto call = [this] {
        stub->ReturnNothing();
        ::_exit(0);
    };
    // The child inherits the adapter with its open socket. If it used that connection, its
    // messages could mix with the parent's, so it must open a second one. The parent then
    // continues to use the first.
    EXPECT_EXIT(call(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(connections.size(), 2U);
    stub->ReturnNothing();
    EXPECT_EQ(connections.size(), 2U);
}

TEST_F(Socket, WaitsForActiveCallsWhenTheServerStops) {
    const SimulatedClock clock;
    server->Listen(path);
    painter->work = [] { Welmo::Clock::Sleep(5'000'000); };
    std::string outcome;
    Ref<Welmo::System::ScheduledItem> item;
    stub->ReturnNothing([&](Welmo::System::ScheduledItem*, Welmo::Exception* failure,
                            Ardel::Any*) { outcome = failure != nullptr ? failure->what() : "answered"; },
                        item);
    // The call takes 5 s. One of them passes here, so Stop() has to wait for the other 4 s, which
    // is less than its limit of 10 s.
    SimulatedClock::Advance(1'000'000);
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    server->Stop();
    EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, 4'000'000);
    SimulatedClock::Settle();
    EXPECT_EQ(outcome, "answered");
}

TEST_F(Socket, PausesTheSimulatedClockWhileMessagesAreSent) {
    const SimulatedClock clock;
    server->Listen(path);
    painter->work = [] { Welmo::Clock::Sleep(3'000'000); };
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    // These calls don't run `work`, so no simulated time may pass, although threads wait for each
    // other's messages. Only the sleep in ReturnNothing below moves the clock.
    for (int i = 0; i < 100; i++) EXPECT_EQ(stub->ReturnNumber(i), i);
    EXPECT_EQ(Welmo::Clock::MonotonicMicros(), start);
    stub->ReturnNothing();
    EXPECT_EQ(Welmo::Clock::MonotonicMicros(), start + 3'000'000);
}

}  // namespace
