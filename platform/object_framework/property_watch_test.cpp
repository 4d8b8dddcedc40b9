#include <gtest/gtest.h>

#include <string>

#include "platform/object_framework/property_watch.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"

namespace {

using Welmo::Ref;
using Welmo::Test::SimulatedClock;

TEST(PropertyWatch, TellsEachAssignmentInOrder) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const SimulatedClock clock;
    const Ref<Sample::PainterImpl> painter(new Sample::PainterImpl("painter"));
    const Ref<Sample::PainterImpl> other(new Sample::PainterImpl("other"));
    std::string told;
    Ref<Ardel::Watch> first = Ardel::WatchProperties("painter", [&](const std::string& path) {
        // The object's lock is free, whoever held it while the property was assigned.
        const Welmo::System::ScopedWriteLock guard(*painter);
        told += "1:" + path + " ";
    });
    Ref<Ardel::Watch> second;
    second = Ardel::WatchProperties("painter", [&](const std::string& path) {
        told += "2:" + path + " ";
        second->Cancel();
    });
    {
        const Welmo::System::ScopedWriteLock guard(*painter);
        painter->_RecordAssign("a");
        painter->_RecordAssign("b");
        other->_RecordAssign("c");
        EXPECT_EQ(told, "");
    }
    SimulatedClock::Settle();
    EXPECT_EQ(told, "1:a 2:a 1:b ");
    painter->_RecordAssign("d");
    first = nullptr;
    SimulatedClock::Settle();
    EXPECT_EQ(told, "1:a 2:a 1:b ");
}

}  // namespace
