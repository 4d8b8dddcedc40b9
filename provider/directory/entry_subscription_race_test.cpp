#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>

#include "platform/runtime/application.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"

using namespace Quilm::Test;

namespace {

TEST(EntrySubscriptionRace, CanBeRenewedAfterConcurrentCallsAndRestartsOfTheDirectory) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Quilm::Directory& directory = Quilm::Directory::Get();
    OpenClient();
    directory.SetNodeUuid(kThisNode);
    directory.JoinCluster(kCluster);
    EntrySubscription subscription;
    std::atomic<int> active{0};
    const auto subscribe = [&] {
        struct State {
            bool isActive = false, hasEnded = false;
        };
        const auto state = std::make_shared<State>();
        return subscription.Subscribe(AllEntries(QUILM_TYPE_NODE), [&active, state](const EntryEvent& event) {
            EXPECT_FALSE(state->hasEnded) << "an event arrived after the last one";
            state->hasEnded = event.status == KELM_IS_DISABLED;
            if (state->isActive == !state->hasEnded) return;
            state->isActive = !state->hasEnded;
            active += state->isActive ? 1 : -1;
        });
    };
    /// Waits for all events that are pending now, and for those that their callbacks cause.
    const auto settle = [&] {
        for (int i = 0; i < 3; ++i) {
            std::promise<void> reached;
            directory.Push([&] { reached.set_value(); });
            reached.get_future().wait();
        }
    };
    {
        constexpr int kRounds = 300;
        const auto repeat = [](const auto& work) {
            return [&work] {
                for (int i = 0; i < kRounds; ++i) work();
            };
        };
        const auto unsubscribe = [&] { subscription.Unsubscribe(); };
        const auto write = [&] { directory.WriteEntry(kCluster, Header(QUILM_TYPE_NODE, Uuid(1))); };
        const auto restart = [&] {
            directory.SetClusterReady(kCluster, false);
            directory.SetClusterReady(kCluster, true);
        };
        const Welmo::System::Thread threads[] = {{"subscriber", repeat(subscribe)},
                                                 {"subscriber", repeat(subscribe)},
                                                 {"unsubscriber", repeat(unsubscribe)},
                                                 {"writer", repeat(write)},
                                                 {"directory", repeat(restart)}};
    }
    settle();
    subscription.Unsubscribe();
    settle();
    EXPECT_EQ(active, 0);
    EXPECT_EQ(subscribe(), KELM_OK);
    settle();
    EXPECT_EQ(active, 1);
    subscription.Unsubscribe();
    settle();
    EXPECT_EQ(active, 0);
}

}  // namespace
