/*
 * Checks with a simulated clock that NotificationList sends one notification at a time, in order,
 * and that a waiting one can be replaced. Each callback writes its letter before and after a
 * sleep, so overlapping callbacks would mix their letters.
 */
#include "provider/agent_connection/notifications.h"

#include <gtest/gtest.h>

#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"

namespace Hostsvc {
namespace {

TEST(NotificationList, SendsNoticesInOrder) {
    const Welmo::Test::SimulatedClock clock;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const Welmo::Ref<NotificationList> list(
        new NotificationList(Welmo::Service::Logger::CreateLogger(Welmo::Service::Logger::sDefaultLogger, "test")));
    std::string events;
    const auto queue = [&](const char* tag, char name) {
        list->Queue(tag, [&events, name] {
            events += name;
            Welmo::Clock::Sleep(1'000'000);
            events += name;
        });
    };
    queue("first", 'a');
    Welmo::Test::SimulatedClock::Settle();
    queue("second", 'b');
    queue("third", 'x');
    queue("third", 'c');  // replaces the notification that is still waiting
    // The three callbacks sleep for 1 s each, so 5 s is enough for all of them.
    Welmo::Test::SimulatedClock::Advance(5'000'000);
    EXPECT_EQ(events, "aabbcc");
}

}  // namespace
}  // namespace Hostsvc
