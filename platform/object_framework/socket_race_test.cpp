/*
 * Lets 264 clients (8 threads with 33 adapters each) compete for at most 256 connections. Each
 * thread takes turns among its own clients and checks the returned numbers, so a lost or mixed-up
 * response makes the test fail.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <vector>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/thread.h"

namespace {

using Welmo::Ref;

TEST(SocketRace, AnswersEveryCallAlthoughThereAreTooManyClients) {
    constexpr int kThreads = 8;
    constexpr int kClientsPerThread = 33;  // together, more than the 256 connections that the server keeps open
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::AdapterServer* const server = Ardel::GetAdapterServer();
    const Ref<Sample::PainterImpl> painter(new Sample::PainterImpl("painter"));
    server->Register(painter.Get());
    const std::string path = testing::TempDir() + "socket_race." + std::to_string(getpid());
    server->Listen(path);

    std::vector<std::unique_ptr<Welmo::System::Thread>> callers(kThreads);
    for (auto& caller : callers) {
        caller = std::make_unique<Welmo::System::Thread>("caller", [&] {
            std::vector<Ref<Ardel::SocketAdapter>> clients(kClientsPerThread);
            for (auto& client : clients) client = new Ardel::SocketAdapter(path);
            // Client 0 makes calls 0, 33, 66, 99 and 132. Its connection may be closed between
            // them, and the next call must succeed all the same.
            for (int call = 0; call < 5 * kClientsPerThread; call++) {
                Sample::PainterStub stub(painter->_GetRef(), clients[call % kClientsPerThread].Get(), nullptr);
                EXPECT_NO_THROW(EXPECT_EQ(stub.ReturnNumber(call), call));
            }
        });
    }
    // The threads use `path` and `painter` by reference and need a listening server, so they must
    // end before Stop().
    callers.clear();
    server->Stop();
    ::unlink((path + ".lock").c_str());
}

}  // namespace
