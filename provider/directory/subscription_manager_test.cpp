#include "provider/directory/subscription_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm::Test;
using testing::ElementsAre;
using testing::IsEmpty;
using Welmo::Test::SimulatedClock;

namespace {

class SubscriptionManagerTest : public testing::Test {
protected:
    SubscriptionManagerTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Welmo::Service::Logger::sDefaultLogger->SetLevel(7);
        directory.SetNodeUuid(kThisNode);
        OpenClient();
    }

    static KELM_ReturnStatus Note(void* cookie, const QUILMEntryHeader* entry, uint32_t type, PEXAUUID cluster,
                                  KELM_ReturnStatus status) {
        const std::string what = status == KELM_IS_ENABLED    ? "enabled"
                                 : status == KELM_IS_DISABLED ? "disabled"
                                                              : "entry " + std::to_string(entry->uuid.words[0]);
        static_cast<std::vector<std::string>*>(cookie)->push_back(
            std::string(QuilmEntryTypeToString(static_cast<uint8_t>(type))) + " " +
            std::to_string(cluster.words[0] - 0xc0) + " " + what);
        return 0;
    }
    std::vector<std::string> Events() {
        SimulatedClock::Settle();
        return std::exchange(events, {});
    }

    Quilm::Directory& directory = Quilm::Directory::Get();
    std::vector<std::string> events;
    Welmo::Test::LogCapture log;
    SimulatedClock clock;
};

TEST_F(SubscriptionManagerTest, InstallsSubscriptionsWhenAClusterBecomesReady) {
    AddPendingQuilmSubscription(QUILM_TYPE_NODE, Note, &events, nullptr, false, false);
    AddPendingQuilmSubscription(QUILM_TYPE_DISK, Note, &events, &kOtherNode, true, false);
    AddPendingQuilmSubscription(QUILM_TYPE_POLICY, Note, &events, nullptr, false, true);
    RegisterQuilmStatusCallback();
    RegisterQuilmStatusCallback();
    EXPECT_EQ(log.Count("Already registered quilm status callback."), 1);
    EXPECT_THAT(Events(), IsEmpty());

    directory.JoinCluster(kCluster);
    EXPECT_THAT(Events(), ElementsAre("NODE 1 enabled", "DISK 1 enabled", "POLICY 1 enabled"));
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_DISK, Uuid(1), kThisNode));
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_DISK, Uuid(2), kOtherNode));
    EXPECT_THAT(Events(), ElementsAre("DISK 1 entry 2"));

    const PEXAUUID witnessed{{0xc3, 0}};
    directory.JoinCluster(witnessed, 1);
    EXPECT_THAT(Events(), ElementsAre("NODE 3 enabled", "POLICY 3 enabled"));
    directory.JoinCluster(kOtherCluster, 3);
    EXPECT_THAT(Events(), ElementsAre("NODE 2 enabled", "DISK 2 enabled"));
    EXPECT_EQ(log.Count("Skip installing subscription POLICY on client cluster c2000000-0000-0000-0200-000000000000"),
              1);

    directory.SetClusterReady(kCluster, false);
    EXPECT_THAT(Events(), ElementsAre("NODE 1 disabled", "DISK 1 disabled", "POLICY 1 disabled"));
    directory.SetClusterReady(kCluster, true);
    EXPECT_THAT(Events(), ElementsAre("NODE 1 enabled", "DISK 1 enabled", "POLICY 1 enabled"));
    EXPECT_EQ(log.Count("ENABLED quilm subscription 'NODE' for cluster 'c1000000-0000-0000-0100-000000000000': 3"), 1);
}

TEST_F(SubscriptionManagerTest, LogsExceptionsOfCallbacksAndContinues) {
    const auto fail = [](void* cookie, const QUILMEntryHeader* entry, uint32_t type, PEXAUUID cluster,
                         KELM_ReturnStatus status) -> KELM_ReturnStatus {
        Note(cookie, entry, type, cluster, status);
        throw std::runtime_error("the kernel doesn't respond");
    };
    AddPendingQuilmSubscription(QUILM_TYPE_NODE, fail, &events, nullptr, false, false);
    RegisterQuilmStatusCallback();
    directory.JoinCluster(kCluster);
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_NODE, Uuid(1)));
    EXPECT_THAT(Events(), ElementsAre("NODE 1 enabled"));
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_NODE, Uuid(2)));
    EXPECT_THAT(Events(), ElementsAre("NODE 1 entry 2"));
    EXPECT_EQ(log.Count("the kernel doesn't respond"), 2);
}

TEST_F(SubscriptionManagerTest, TriesAgainAfterFailures) {
    constexpr int64_t kMicros = 30'000'000;
    directory.JoinCluster(kCluster);
    AddPendingQuilmSubscription(QUILM_TYPE_NODE, Note, &events, nullptr, true, true);
    AddPendingQuilmSubscription(QUILM_TYPE_DISK, Note, &events, nullptr, false, false);
    Welmo::CallGate::Fail("QUILM_RegisterStatusCallbackForCluster", "", KELM_FAILURE);
    RegisterQuilmStatusCallback();
    EXPECT_EQ(log.Count("Failed to register quilm status callback: Failure"), 1);
    // The NODE subscription depends on this host's role in the cluster. While that is unknown, it isn't installed.
    Welmo::CallGate::Fail("QUILM_GetPexaNodeType", "", KELM_FAILURE);
    SimulatedClock::Advance(kMicros);
    EXPECT_THAT(Events(), ElementsAre("DISK 1 enabled"));
    EXPECT_EQ(log.Count("Failed to get QUILM node type for cluster 'c1000000-0000-0000-0100-000000000000': Failure"),
              1);
    Welmo::CallGate::Fail("QUILM_GetStatusForCluster", "", KELM_FAILURE);
    Welmo::CallGate::Fail("QUILM_IsClientNode", "", KELM_FAILURE);
    Welmo::CallGate::Fail("QUILM_SubscribeForCluster", "", KELM_FAILURE);
    SimulatedClock::Advance(3 * kMicros);
    EXPECT_THAT(Events(), ElementsAre("NODE 1 enabled"));

    // Subscriptions aren't tried again in a cluster that the host has left.
    Welmo::CallGate::Fail("QUILM_SubscribeForCluster", "", KELM_FAILURE);
    directory.JoinCluster(kOtherCluster);
    EXPECT_THAT(Events(), ElementsAre("DISK 2 enabled"));
    directory.LeaveCluster(kOtherCluster);
    EXPECT_THAT(Events(), ElementsAre("DISK 2 disabled"));
    Welmo::CallGate::Reset();
    SimulatedClock::Advance(10 * kMicros);
    EXPECT_THAT(Welmo::CallGate::Calls(), ElementsAre(testing::StartsWith("QUILM_GetStatusForCluster")));
}

TEST_F(SubscriptionManagerTest, ReceivesTheEventsOfOneEntryUntilUnsubscribed) {
    directory.JoinCluster(kCluster);
    const PEXAUUID object = Uuid(1), unknown = Uuid(9);
    const auto subscribe = [&](const PEXAUUID& cluster) {
        return SubscribeQuilmForCluster(QUILM_TYPE_CONFIG_STATUS, Note, &events, nullptr, &object, cluster);
    };
    EXPECT_EQ(subscribe(kCluster), KELM_OK);
    EXPECT_EQ(subscribe(kCluster), KELM_EXISTS);
    EXPECT_EQ(log.Count("Failed to subscribe"), 0);
    EXPECT_EQ(subscribe(unknown), KELM_NOT_FOUND);
    EXPECT_EQ(log.Count("Failed to subscribe to quilm for CONFIG_STATUS " + PexaUuidToText(unknown) + ": Not found"),
              1);
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_CONFIG_STATUS, object, kOtherNode));
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_CONFIG_STATUS, Uuid(2), kOtherNode));
    EXPECT_THAT(Events(), ElementsAre("CONFIG_STATUS 1 enabled", "CONFIG_STATUS 1 entry 1"));
    UnsubscribeQuilmForCluster(QUILM_TYPE_CONFIG_STATUS, Note, &events, nullptr, &object, kCluster);
    EXPECT_THAT(Events(), ElementsAre("CONFIG_STATUS 1 disabled"));
}

}  // namespace
