#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdint>
#include <fstream>
#include <string>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/driven_clock.h"

namespace {

using Welmo::ConnectionException;
using Welmo::Ref;
using Welmo::Test::DrivenClock;

class Socket : public testing::Test {
protected:
    Socket() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        server->Register(painter.Get());
        stub = new Sample::PainterStub(painter->_GetRef(), adapter.Get(), nullptr);
    }
    ~Socket() override { server->Stop(); }

    sockaddr_un GetAddress() const {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        path.copy(address.sun_path, path.size());
        return address;
    }

    /// Sends bytes as they are, and returns what comes until the server ends the connection.
    std::string Send(const std::string& bytes) const {
        const int descriptor = ::socket(AF_UNIX, SOCK_STREAM, 0);
        const sockaddr_un address = GetAddress();
        EXPECT_EQ(::connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
        EXPECT_EQ(::send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL), static_cast<ssize_t>(bytes.size()));
        ::shutdown(descriptor, SHUT_WR);
        std::string answer;
        char buffer[4096];
        for (ssize_t got = 0; (got = ::recv(descriptor, buffer, sizeof(buffer), 0)) > 0;) {
            answer.append(buffer, static_cast<std::size_t>(got));
        }
        ::close(descriptor);
        return answer;
    }

    const std::string path = testing::TempDir() + "socket_test." + std::to_string(getpid());
    Ardel::AdapterServer* const server = Ardel::GetAdapterServer();
    const Ref<Sample::PainterImpl> painter{new Sample::PainterImpl("painter")};
    const Ref<Ardel::SocketAdapter> adapter{new Ardel::SocketAdapter(path)};
    Ref<Sample::PainterStub> stub;
};

TEST_F(Socket, IsTheOwnersAlone) {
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
    EXPECT_THROW(server->Listen(testing::TempDir() + std::string(200, 'x')), ConnectionException);
}

TEST_F(Socket, ServesAgainAfterAnEnd) {
    EXPECT_THROW(stub->ReturnNothing(), ConnectionException);
    server->Listen(path);
    stub->ReturnNothing();
    server->Stop();
    EXPECT_THROW(stub->ReturnNothing(), ConnectionException);
    // What a killed process leaves behind does not stand in the way.
    const int left = ::socket(AF_UNIX, SOCK_STREAM, 0);
    const sockaddr_un address = GetAddress();
    ASSERT_EQ(::bind(left, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
    ::close(left);
    server->Listen(path);
    stub->ReturnNothing();
}

TEST_F(Socket, CarriesLongTexts) {
    server->Listen(path);
    const std::string text(5'000'000, 'x');
    EXPECT_EQ(stub->ReturnText(text), text);
    std::string tooLong;
    tooLong.resize(70'000'000, 'x');
    EXPECT_THROW(stub->ReturnText(tooLong), Ardel::RuntimeFault::Exception);
    EXPECT_EQ(stub->ReturnText("short"), "short");
}

TEST_F(Socket, SurvivesWhatIsNoCall) {
    server->Listen(path);
    const auto frame = [](std::uint32_t length, const std::string& text) {
        return std::string(reinterpret_cast<const char*>(&length), sizeof(length)) + text;
    };
    EXPECT_EQ(Send(""), "");
    EXPECT_EQ(Send("ab"), "");
    EXPECT_EQ(Send(frame(100, "truncated")), "");
    EXPECT_EQ(Send(frame(0xFFFFFFFF, "")), "");
    EXPECT_EQ(Send(frame(3, "longer")), "");
    for (const std::string text : {"", "no call", "<call/>", "<other><argument/></other>"}) {
        EXPECT_NE(Send(frame(static_cast<std::uint32_t>(text.size()), text)).find("<fault type="), std::string::npos);
    }
    EXPECT_EQ(stub->ReturnText("still served"), "still served");
}

TEST_F(Socket, WaitsForCallsUnderWay) {
    const DrivenClock clock;
    server->Listen(path);
    painter->work = [] { Welmo::Clock::Sleep(5'000'000); };
    std::string end;
    Ref<Welmo::System::ScheduledItem> item;
    stub->ReturnNothing([&](Welmo::System::ScheduledItem*, Welmo::Exception* failure,
                            Ardel::Any*) { end = failure != nullptr ? failure->what() : "answered"; },
                        item);
    DrivenClock::Advance(1'000'000);
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    server->Stop();
    EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, 4'000'000);
    DrivenClock::Settle();
    EXPECT_EQ(end, "answered");
}

TEST_F(Socket, LetsDrivenTimeStandStill) {
    const DrivenClock clock;
    server->Listen(path);
    painter->work = [] { Welmo::Clock::Sleep(3'000'000); };
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    for (int i = 0; i < 100; i++) EXPECT_EQ(stub->ReturnNumber(i), i);
    EXPECT_EQ(Welmo::Clock::MonotonicMicros(), start);
    stub->ReturnNothing();
    EXPECT_EQ(Welmo::Clock::MonotonicMicros(), start + 3'000'000);
}

}  // namespace
