#include <gtest/gtest.h>

#include <string>

#include "platform/object_framework/property_watch.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"

namespace {

using Welmo::Ref;
using Welmo::Test::SimulatedClock;

TEST(PropertyWatch, ReportsAssignmentsInOrderUntilItIsCanceled) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const SimulatedClock clock;
    const Ref<Sample::PainterImpl> painter(new Sample::PainterImpl("painter"));
    const Ref<Sample::PainterImpl> other(new Sample::PainterImpl("other"));
    std::string notifications;
    Ref<Ardel::Watch> first = Ardel::WatchProperties("painter", [&](const std::string& path) {
        // Taking the lock would deadlock if the notification ran inside _RecordAssign(), whose caller holds it.
        const Welmo::System::ScopedWriteLock guard(*painter);
        notifications += "1:" + path + " ";
    });
    Ref<Ardel::Watch> second;
    second = Ardel::WatchProperties("painter", [&](const std::string& path) {
        notifications += "2:" + path + " ";
        second->Cancel();
    });
    {
        const Welmo::System::ScopedWriteLock guard(*painter);
        painter->_RecordAssign("a");
        painter->_RecordAssign("b");
        other->_RecordAssign("c");
        EXPECT_EQ(notifications, "");
    }
    SimulatedClock::Settle();
    EXPECT_EQ(notifications, "1:a 2:a 1:b ");
    painter->_RecordAssign("d");
    first = nullptr;
    SimulatedClock::Settle();
    EXPECT_EQ(notifications, "1:a 2:a 1:b ");
}

}  // namespace
