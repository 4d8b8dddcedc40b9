#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/faults.h"
#include "platform/object_framework/property_watch.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/thread.h"

namespace {

using Welmo::Ref;

TEST(CallsRace, CallersSurviveServerRestartsAndObjectChanges) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::AdapterServer* const server = Ardel::GetAdapterServer();
    const Ref<Sample::PainterImpl> painter(new Sample::PainterImpl("painter"));
    const Ref<Sample::PainterImpl> secondPainter(new Sample::PainterImpl("painter"));
    server->Register(painter.Get());
    const std::string path = testing::TempDir() + "calls_race." + std::to_string(getpid());
    const Ref<Ardel::SocketAdapter> adapter(new Ardel::SocketAdapter(path));
    const Ref<Sample::PainterStub> stub(new Sample::PainterStub(painter->_GetRef(), adapter.Get(), nullptr));

    std::atomic<int> completedCalls{0};
    std::atomic<int> notifications{0};
    std::atomic<bool> isOver{false};
    const Ref<Ardel::Watch> watch = Ardel::WatchProperties("painter", [&](const std::string&) { notifications++; });
    std::vector<std::unique_ptr<Welmo::System::Thread>> callers;
    constexpr int kCallers = 4;
    callers.reserve(kCallers);
    for (int i = 0; i < kCallers; i++) {
        callers.push_back(std::make_unique<Welmo::System::Thread>("caller", [&, i] {
            while (!isOver) {
                const std::string text = std::to_string(i) + ":" + std::to_string(completedCalls);
                try {
                    EXPECT_EQ(stub->ReturnText(text), text);
                    painter->_RecordAssign("a");
                    completedCalls++;
                } catch (const Welmo::ConnectionException&) {
                    // The server was stopped at that moment.
                }
            }
        }));
    }
    for (int round = 0; round < 20; round++) {
        server->Listen(path);
        for (const int target = completedCalls + 20; completedCalls < target;) {
            server->Register(secondPainter.Get());
            const Ref<Ardel::Watch> other = Ardel::WatchProperties("painter", [](const std::string&) {});
            server->Unregister(secondPainter.Get());
        }
        server->Stop();
    }
    isOver = true;
    callers.clear();
    EXPECT_TRUE(Welmo::Service::GetApp()->Shutdown());
    EXPECT_LE(notifications, completedCalls);
}

}  // namespace
