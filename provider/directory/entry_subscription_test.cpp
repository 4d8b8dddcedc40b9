#include "provider/directory/entry_subscription.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/directory/entries.h"

using namespace Quilm::Test;
using testing::ElementsAre;
using testing::IsEmpty;
using Welmo::Test::SimulatedClock;

namespace {

class EntrySubscriptionTest : public testing::Test {
protected:
    EntrySubscriptionTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        OpenClient();
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
    }
    ~EntrySubscriptionTest() override {
        subscription.Unsubscribe();
        SimulatedClock::Settle();
    }

    KELM_ReturnStatus Subscribe(const std::string& name) {
        return subscription.Subscribe(kNodes, [this, name](const EntryEvent& event) { Note(name, event); });
    }
    void Note(const std::string& name, const EntryEvent& event) {
        events.push_back(name + (event.status == KELM_IS_ENABLED    ? " enabled"
                                 : event.status == KELM_IS_DISABLED ? " disabled"
                                                                    : " entry"));
    }
    void Write() { directory.WriteEntry(kCluster, Header(QUILM_TYPE_NODE, Uuid(1))); }
    /// Returns the events that were received since the last call.
    std::vector<std::string> Events() {
        SimulatedClock::Settle();
        return std::exchange(events, {});
    }

    const QuilmQuery kNodes = AllEntries(QUILM_TYPE_NODE);
    Quilm::Directory& directory = Quilm::Directory::Get();
    std::vector<std::string> events;
    EntrySubscription subscription;
    SimulatedClock clock;
};

TEST_F(EntrySubscriptionTest, CanBeRenewedAfterTheDirectoryWasUnavailable) {
    EXPECT_EQ(Subscribe("first"), KELM_OK);
    EXPECT_EQ(Subscribe("ignored"), KELM_EXISTS);
    EXPECT_THAT(Events(), ElementsAre("first enabled"));

    directory.SetClusterReady(kCluster, false);
    EXPECT_THAT(Events(), ElementsAre("first disabled"));
    directory.SetClusterReady(kCluster, true);
    Write();
    EXPECT_THAT(Events(), IsEmpty());
    EXPECT_EQ(Subscribe("second"), KELM_OK);
    EXPECT_THAT(Events(), ElementsAre("second enabled"));

    // The directory is available again before the subscriber has received the last event.
    directory.SetClusterReady(kCluster, false);
    directory.SetClusterReady(kCluster, true);
    Write();
    EXPECT_THAT(Events(), ElementsAre("second disabled"));

    // The directory refuses to remove the subscription while it is unavailable.
    EXPECT_EQ(Subscribe("third"), KELM_OK);
    Welmo::CallGate::Fail("QUILM_UnsubscribeForCluster", "NODE", KELM_NOT_READY);
    directory.SetClusterReady(kCluster, false);
    EXPECT_THAT(Events(), ElementsAre("third enabled", "third disabled"));
    directory.SetClusterReady(kCluster, true);
    EXPECT_EQ(Subscribe("fourth"), KELM_OK);
    Write();
    EXPECT_THAT(Events(), ElementsAre("fourth enabled", "fourth entry"));
    subscription.Unsubscribe();
    Write();
    EXPECT_THAT(Events(), ElementsAre("fourth disabled"));
}

TEST_F(EntrySubscriptionTest, CanBeRenewedByItsOwnCallback) {
    const auto renew = [this](const EntryEvent& event) {
        Note("first", event);
        if (event.status != KELM_IS_DISABLED) return;
        directory.SetClusterReady(kCluster, true);
        EXPECT_EQ(Subscribe("second"), KELM_OK);
    };
    EXPECT_EQ(subscription.Subscribe(kNodes, renew), KELM_OK);
    directory.SetClusterReady(kCluster, false);
    EXPECT_THAT(Events(), ElementsAre("first enabled", "first disabled", "second enabled"));
}

TEST_F(EntrySubscriptionTest, HoldsNoLockWhileItCallsTheDirectory) {
    // The directory may wait until all callbacks have returned before it adds or removes a subscription.
    const auto unsubscribeInCallback = [this] {
        bool hasReturned = false;
        directory.Push([&] {
            subscription.Unsubscribe();
            hasReturned = true;
        });
        SimulatedClock::Settle();
        EXPECT_TRUE(hasReturned);
    };
    Welmo::CallGate::Fail("QUILM_SubscribeForCluster", "NODE", unsubscribeInCallback);
    EXPECT_EQ(Subscribe("first"), KELM_OK);
    Write();
    EXPECT_THAT(Events(), ElementsAre("first disabled"));

    EXPECT_EQ(Subscribe("second"), KELM_OK);
    EXPECT_THAT(Events(), ElementsAre("second enabled"));
    const auto disable = [this] {
        directory.SetClusterReady(kCluster, false);
        EXPECT_THAT(Events(), ElementsAre("second disabled"));
        directory.SetClusterReady(kCluster, true);
    };
    Welmo::CallGate::Fail("QUILM_UnsubscribeForCluster", "NODE", disable);
    subscription.Unsubscribe();
    EXPECT_THAT(Events(), IsEmpty());
    EXPECT_EQ(Subscribe("third"), KELM_OK);
    EXPECT_THAT(Events(), ElementsAre("third enabled"));
}

TEST_F(EntrySubscriptionTest, AllowsSeveralComponentsToFollowTheSameEntries) {
    EntrySubscription other;
    EXPECT_EQ(Subscribe("one"), KELM_OK);
    EXPECT_EQ(other.Subscribe(kNodes, [this](const EntryEvent& event) { Note("other", event); }), KELM_OK);
    EXPECT_THAT(Events(), ElementsAre("one enabled", "other enabled"));
    other.Unsubscribe();
    Write();
    EXPECT_THAT(Events(), ElementsAre("other disabled", "one entry"));
}

TEST_F(EntrySubscriptionTest, LogsExceptionsAndContinues) {
    const Welmo::Test::LogCapture log;
    const auto fail = [this](const EntryEvent& event) {
        Note("one", event);
        throw std::runtime_error("the kernel doesn't respond");
    };
    EXPECT_EQ(subscription.Subscribe(kNodes, fail), KELM_OK);
    Write();
    EXPECT_THAT(Events(), ElementsAre("one enabled", "one entry"));
    EXPECT_EQ(log.Count("Unhandled exception in NODE subscription: the kernel doesn't respond"), 2);
}

}  // namespace
