#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread_pool.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm;
using namespace Quilm::Test;
using testing::ElementsAre;
using testing::IsEmpty;
using Welmo::Test::SimulatedClock;

namespace {

constexpr auto kNode = QUILM_TYPE_NODE;
const QuilmQuery kAllNodes = Query(kNode, 0x0b);

// A subscriber that records its events.
struct Follower {
    std::vector<std::string>& events;
    std::function<void()> onEvent = [] {};

    static std::string Describe(const QUILMEntryHeader* entry, KELM_ReturnStatus status) {
        if (status == KELM_IS_ENABLED) return "enabled";
        if (status == KELM_IS_DISABLED) return "disabled";
        if (status == KELM_EOVERFLOW) return "lost";
        return (status == KELM_NOT_FOUND ? "deleted "
                : entry->revision == 0   ? "new "
                                         : "changed ") +
               std::to_string(entry->uuid.words[0]) + (entry->IsHealthy() ? "" : " unhealthy");
    }
    static KELM_ReturnStatus Notice(void* cookie, const QUILMEntryHeader* entry, uint32_t type,
                                    KELM_ReturnStatus status) {
        auto* follower = static_cast<Follower*>(cookie);
        EXPECT_EQ(type, uint32_t{kNode});
        EXPECT_EQ(Welmo::System::WorkQueue::Current(), "directory");
        follower->events.push_back(Describe(entry, status));
        follower->onEvent();
        return 0;
    }
    static KELM_ReturnStatus NoticeForCluster(void* cookie, const QUILMEntryHeader* entry, uint32_t type,
                                              PEXAUUID cluster, KELM_ReturnStatus status) {
        auto* follower = static_cast<Follower*>(cookie);
        follower->events.push_back(cluster == kCluster ? "first:" : "other:");
        return Notice(cookie, entry, type, status);
    }
};

class SubscriptionTest : public testing::Test {
protected:
    SubscriptionTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
        OpenClient();
    }

    // Returns the events that were received since the last call.
    std::vector<std::string> Events() {
        SimulatedClock::Settle();
        return std::exchange(events, {});
    }
    Follower* AddFollower() { return &followers.emplace_back(events); }
    void Write(uint64_t uuid) { directory.WriteEntry(kCluster, Header(kNode, Uuid(uuid))); }

    Directory& directory = Directory::Get();
    std::vector<std::string> events;
    std::deque<Follower> followers;
    SimulatedClock clock;
};

TEST_F(SubscriptionTest, DeliversEachChangeOnceInOrderAndAsynchronously) {
    Write(1);
    auto* follower = AddFollower();
    EXPECT_EQ(QUILM_Subscribe(&kAllNodes, Follower::Notice, follower), KELM_OK);
    EXPECT_THAT(events, IsEmpty());
    EXPECT_THAT(Events(), ElementsAre("enabled"));

    Write(2);
    Write(1);
    Write(1);
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_DISK, Uuid(5)));
    QUILMEntryHeader unhealthy = Header(kNode, Uuid(2));
    unhealthy.flags = 0;
    directory.WriteEntry(kCluster, unhealthy);
    EXPECT_EQ(QUILM_DeleteEntry(&unhealthy, 0, 0), KELM_OK);
    Write(2);
    EXPECT_THAT(events, IsEmpty());
    EXPECT_THAT(Events(),
                ElementsAre("new 2", "changed 1", "changed 1", "changed 2 unhealthy", "deleted 2 unhealthy", "new 2"));

    Write(3);
    Write(4);
    directory.LoseEvents(kCluster);
    Write(5);
    EXPECT_THAT(Events(), ElementsAre("lost", "new 5"));

    Write(6);
    EXPECT_EQ(QUILM_Unsubscribe(&kAllNodes, Follower::Notice, follower), KELM_OK);
    Write(7);
    EXPECT_THAT(events, IsEmpty());
    EXPECT_THAT(Events(), ElementsAre("disabled"));
    EXPECT_EQ(QUILM_Unsubscribe(&kAllNodes, Follower::Notice, follower), KELM_NOT_FOUND);
    EXPECT_THAT(Events(), IsEmpty());
}

TEST_F(SubscriptionTest, ReportsLostEventsOnceToASlowSubscriber) {
    auto* follower = AddFollower();
    QUILM_Subscribe(&kAllNodes, Follower::Notice, follower);
    for (uint64_t i = 1; i <= 2 * Subscriptions::kMaxPendingEvents; ++i) Write(i);
    const auto seen = Events();
    ASSERT_GE(seen.size(), 3u);
    EXPECT_EQ(seen[0], "enabled");
    EXPECT_EQ(seen[1], "lost");
    EXPECT_EQ(std::count(seen.begin(), seen.end(), "lost"), 1);
    EXPECT_EQ(seen.back(), "new " + std::to_string(2 * Subscriptions::kMaxPendingEvents));
    QUILM_Unsubscribe(&kAllNodes, Follower::Notice, follower);
    EXPECT_THAT(Events(), ElementsAre("disabled"));
}

TEST_F(SubscriptionTest, KeepsTheEventOrderWhenOtherSubscriptionsEnd) {
    constexpr uint64_t kWatched = 6;
    auto* follower = AddFollower();
    const auto watch = [&](auto call, uint64_t i) {
        const QuilmQuery query = Query(kNode, 0x09, Uuid(i));
        EXPECT_EQ(call(&query, Follower::Notice, follower), KELM_OK);
    };
    for (uint64_t i = 0; i < kWatched; ++i) watch(QUILM_Subscribe, i);
    EXPECT_THAT(Events(), testing::Each("enabled"));

    for (uint64_t i = kWatched; i-- > 0;) Write(i);
    Write(kWatched);  // an entry without a subscriber
    for (const uint64_t ended : {1, 4, 5, 2}) watch(QUILM_Unsubscribe, ended);
    Write(0);
    Write(4);
    EXPECT_THAT(Events(), ElementsAre("new 3", "new 0", "disabled", "disabled", "disabled", "disabled", "changed 0"));

    Write(3);
    Write(0);
    directory.LoseEvents(kCluster);
    Write(3);
    directory.LeaveCluster(kCluster);
    EXPECT_THAT(Events(), ElementsAre("disabled", "disabled"));
}

TEST_F(SubscriptionTest, IdentifiesSubscriptionsByWhatTheySelect) {
    auto* follower = AddFollower();
    auto* other = AddFollower();
    const QuilmQuery same = Query(kNode, 0x2b), named = Query(kNode, 0x0b, {}, {}, kCluster),
                     oneNode = Query(kNode, 0x09, Uuid(1)), everywhere = Query(kNode, 0x4b);
    EXPECT_EQ(QUILM_Subscribe(&same, Follower::Notice, follower), KELM_OK);
    for (const QuilmQuery& query : {kAllNodes, named}) {
        EXPECT_EQ(QUILM_Subscribe(&query, Follower::Notice, follower), KELM_EXISTS);
        EXPECT_EQ(QUILM_Subscribe(&query, Follower::Notice, other), KELM_EXISTS) << "the cookie doesn't matter";
    }
    EXPECT_EQ(QUILM_Unsubscribe(&oneNode, Follower::Notice, follower), KELM_NOT_FOUND);
    EXPECT_EQ(QUILM_UnsubscribeForCluster(&same, Follower::NoticeForCluster, follower), KELM_NOT_FOUND);
    EXPECT_EQ(QUILM_Subscribe(&everywhere, Follower::Notice, follower), KELM_NOT_SUPPORTED);
    EXPECT_EQ(QUILM_Unsubscribe(&named, Follower::Notice, other), KELM_OK);
    // Subscribers rely on getting both the first and the last event, even if they unsubscribe immediately.
    EXPECT_THAT(Events(), ElementsAre("enabled", "disabled"));
}

TEST_F(SubscriptionTest, AllowsCallbacksToCallTheDirectory) {
    auto* follower = AddFollower();
    auto* second = AddFollower();
    follower->onEvent = [&, second, calls = 0]() mutable {
        QuilmQuery query = kAllNodes;
        QUILMEntryHeader* entry = nullptr;
        const QUILMEntryHeader one = Header(kNode, Uuid(1));
        switch (++calls) {
            case 1:  // after the event "enabled"
                EXPECT_EQ(QUILM_SubscribeForCluster(&query, Follower::NoticeForCluster, second), KELM_OK);
                EXPECT_EQ(QUILM_UpdateEntry(&one, nullptr, nullptr), KELM_OK);
                break;
            case 2:  // after the event "new 1"
                ASSERT_EQ(QUILM_FindFullEntryByHeader(&one, 0, &exprDefaultAlloc, 1, &entry), KELM_OK);
                exprDefaultAlloc.free(exprDefaultAlloc.context, entry);
                EXPECT_EQ(QUILM_WaitForEntry(&query, 1), KELM_WOULD_BLOCK);
                EXPECT_EQ(QUILM_UnsubscribeForCluster(&query, Follower::NoticeForCluster, second), KELM_OK);
                break;
            case 3:  // after the event "deleted 1"
                EXPECT_EQ(QUILM_Unsubscribe(&query, Follower::Notice, follower), KELM_OK);
                break;
            default:
                break;
        }
    };
    EXPECT_EQ(QUILM_Subscribe(&kAllNodes, Follower::Notice, follower), KELM_OK);
    // `second` didn't receive "new 1", because it unsubscribed while that event was still pending.
    EXPECT_THAT(Events(), ElementsAre("enabled", "first:", "enabled", "new 1", "first:", "disabled"));
    const QUILMEntryHeader one = Header(kNode, Uuid(1));
    QUILM_DeleteEntry(&one, 0, 0);
    EXPECT_THAT(Events(), ElementsAre("deleted 1", "disabled"));
}

TEST_F(SubscriptionTest, KeepsSubscriptionsWhileTheClusterIsNotReady) {
    const auto onStatus = [](void* cookie, uint32_t status, PEXAUUID cluster) {
        static_cast<std::vector<std::string>*>(cookie)->push_back((cluster == kCluster ? "first=" : "other=") +
                                                                  std::to_string(status));
    };
    EXPECT_EQ(QUILM_RegisterStatusCallbackForCluster(onStatus, &events, 0, 0), KELM_OK);
    EXPECT_EQ(QUILM_RegisterStatusCallbackForCluster(onStatus, &events, 0, 0), KELM_EXISTS);
    EXPECT_THAT(events, IsEmpty());
    EXPECT_THAT(Events(), ElementsAre("first=3"));
    directory.JoinCluster(kOtherCluster);
    EXPECT_THAT(Events(), ElementsAre("other=3"));

    const QuilmQuery inOther = Query(kNode, 0x0b, {}, {}, kOtherCluster);
    auto* follower = AddFollower();
    QUILM_Subscribe(&kAllNodes, Follower::Notice, follower);
    QUILM_Subscribe(&inOther, Follower::Notice, follower);
    EXPECT_THAT(Events(), ElementsAre("enabled", "enabled"));

    Write(1);
    directory.SetClusterReady(kCluster, false);
    directory.SetClusterReady(kCluster, false);
    EXPECT_THAT(Events(), ElementsAre("disabled", "first=0"));
    EXPECT_EQ(QUILM_Subscribe(&kAllNodes, Follower::Notice, follower), KELM_NOT_READY);
    Write(2);
    directory.SetClusterReady(kCluster, true);
    Write(3);
    EXPECT_THAT(Events(), ElementsAre("enabled", "first=3", "new 3"));
    EXPECT_EQ(QUILM_Subscribe(&kAllNodes, Follower::Notice, follower), KELM_EXISTS);

    // The subscription without a cluster continues in the host's new first cluster, unlike the one that names a
    // cluster.
    directory.LeaveCluster(kOtherCluster);
    directory.LeaveCluster(kCluster);
    EXPECT_THAT(Events(), ElementsAre("disabled", "other=0", "disabled", "first=0"));
    const PEXAUUID third = Uuid(3);
    directory.JoinCluster(third);
    EXPECT_THAT(Events(), ElementsAre("enabled", "other=3"));
    EXPECT_EQ(QUILM_Unsubscribe(&inOther, Follower::Notice, follower), KELM_OK);
    EXPECT_THAT(Events(), ElementsAre("disabled")) << "it was already disabled";
    directory.JoinCluster(kOtherCluster);
    EXPECT_THAT(Events(), ElementsAre("other=3"));
}

}  // namespace
