/*
 * Races threads against the lazy creation of an array property, with new objects in each of 50
 * rounds because a single round could miss the overlap. A shared countdown holds the threads back
 * until the last one arrives, so that they reach the contested calls together. The first test
 * expects one array for four readers, the second no visible change for calls that read the object
 * meanwhile.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>

#include "platform/object_framework/testing/sample.h"
#include "platform/runtime/testing/run_together.h"
#include "platform/runtime/thread.h"

namespace {

TEST(DataObjectRace, ConcurrentReadersGetTheSameNewArray) {
    for (int round = 0; round < 50; round++) {
        const Welmo::Ref<Sample::Everything> object(new Sample::Everything);
        std::array<Ardel::DataArray<Sample::Tag>*, 4> found{};
        std::atomic<int> waiting = found.size();
        Welmo::Test::RunTogether(found.size(), [&](int reader) {
            waiting--;
            while (waiting > 0) {
            }
            found[reader] = object->GetTags();
        });
        for (auto* array : found) EXPECT_EQ(array, object->tags.Get());
        // The readers hold plain pointers, so the one reference is the object's own.
        EXPECT_EQ(object->tags->GetRefCount(), 1);
    }
}

TEST(DataObjectRace, ObjectsCanBeReadWhileAnArrayIsCreated) {
    for (int round = 0; round < 50; round++) {
        const Welmo::Ref<Sample::Everything> object(new Sample::Everything);
        const Welmo::Ref<Sample::Everything> other(new Sample::Everything);
        std::atomic<int> waiting = 2;
        const auto waitForBoth = [&] {
            waiting--;
            while (waiting > 0) {
            }
        };
        const Welmo::System::Thread creator("creator", [&] {
            waitForBoth();
            object->GetTags();
        });
        waitForBoth();
        const Welmo::Ref<Sample::Everything> copy(object->_Clone());
        EXPECT_TRUE(object->_IsEqual(other.Get(), false));
        EXPECT_TRUE(copy->_IsEqual(object.Get(), false));
        EXPECT_EQ(object->ToString(), other->ToString());
    }
}

}  // namespace
