/*
 * Stress-tests the directory by letting five threads write, delete, subscribe, unsubscribe and
 * walk node entries at the same time. Each subscriber object is owned by its own callback and
 * deletes itself on the final event, so the `alive` counter shows whether every subscription
 * ended. After the threads' scope, one more update serves as a marker on the callback queue, and
 * the test waits for its completion before it reads the counter.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "platform/runtime/application.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm;
using namespace Quilm::Test;

namespace {

constexpr int kRounds = 300;

// A subscriber that deletes itself after its only subscription has ended.
struct Follower {
    std::atomic<int>& alive;
    // Needs no atomic, because the directory runs callbacks one at a time.
    int enabled = 0;

    // Counts KELM_IS_ENABLED events, and treats KELM_IS_DISABLED as the last call that may use
    // `cookie`.
    static KELM_ReturnStatus Notice(void* cookie, const QUILMEntryHeader* entry, uint32_t, KELM_ReturnStatus status) {
        auto* follower = static_cast<Follower*>(cookie);
        if (status == KELM_IS_ENABLED) ++follower->enabled;
        QUILMEntryHeader* found = nullptr;
        // Calls back into the directory from a callback, which would deadlock if the directory
        // held its lock here. The result may be "not found", since a writer can delete the entry
        // before this event is delivered.
        if (entry != nullptr && QUILM_FindFullEntryByHeader(entry, 0, &exprDefaultAlloc, 1, &found) == KELM_OK)
            exprDefaultAlloc.free(exprDefaultAlloc.context, found);
        if (status == KELM_IS_DISABLED) {
            EXPECT_EQ(follower->enabled, 1);
            --follower->alive;
            delete follower;
        }
        return 0;
    }
};

TEST(DirectoryRace, SubscribesAndUnsubscribesWhileEntriesChange) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Directory& directory = Directory::Get();
    directory.SetNodeUuid(kThisNode);
    directory.JoinCluster(kCluster);
    OpenClient();
    const QuilmQuery query = Query(QUILM_TYPE_NODE, 0x0b);
    const QuilmQuery ownNodes = Query(QUILM_TYPE_NODE, 0x0a, {}, kThisNode);
    std::atomic<int> alive{0};
    {
        // Both writers use the same seven uuids, so they collide. As 3 and 7 have no common
        // factor, every uuid gets deleted once in 21 rounds: 0, 3, 6, then 2 (i = 9), and so on.
        // Results are ignored because the other writer may have deleted the entry first.
        const auto write = [&] {
            for (uint64_t i = 0; i < kRounds; ++i) {
                const QUILMEntryHeader header = Header(QUILM_TYPE_NODE, Uuid(i % 7));
                QUILM_UpdateEntry(&header, nullptr, nullptr);
                if (i % 3 == 0) QUILM_DeleteEntry(&header, 0, 0);
            }
        };
        const auto follow = [&](const QuilmQuery& entries) {
            for (int i = 0; i < kRounds; ++i) {
                auto* follower = new Follower{alive};
                // Must precede the subscription, whose callback may decrement the counter on
                // another thread.
                ++alive;
                EXPECT_EQ(QUILM_Subscribe(&entries, Follower::Notice, follower), KELM_OK);
                // From here on the callback may delete `follower` at any moment, so the loop must
                // not touch it again.
                EXPECT_EQ(QUILM_Unsubscribe(&entries, Follower::Notice, follower), KELM_OK);
            }
        };
        const auto walk = [&] {
            for (int i = 0; i < kRounds; ++i) {
                // A walk keeps its position in the query, so each round starts from a fresh copy.
                QuilmQuery step = query;
                QUILMEntryHeader header;
                for (int next = 0; QUILM_FindEntry(&step, next, &header, sizeof header) == KELM_OK; next = 1)
                    EXPECT_EQ(header.Type(), QUILM_TYPE_NODE);
            }
        };
        const Welmo::System::Thread threads[] = {{"writer", write},
                                                 {"writer", write},
                                                 {"follower", [&] { follow(query); }},
                                                 {"follower", [&] { follow(ownNodes); }},
                                                 {"walker", walk}};
    }
    // Callbacks run in order. When the completion callback of this last update runs, all earlier callbacks have
    // finished.
    const QUILMEntryHeader last = Header(QUILM_TYPE_DISK, Uuid(1));
    Welmo::System::MutexValue mutex;
    // Held until Wait(), so that the completion can't signal between the check of `done` and the
    // wait.
    Welmo::System::ScopedLock lock(mutex);
    struct Done {
        Welmo::System::MutexValue& mutex;
        Welmo::Ref<Welmo::System::ConditionVariable> condition;
        bool done;
    } done{mutex, Welmo::System::SystemFactory::CreateConditionVariable(), false};
    const auto finish = [](void* cookie, const QUILMEntryHeader*, uint32_t, KELM_ReturnStatus) -> KELM_ReturnStatus {
        auto* state = static_cast<Done*>(cookie);
        Welmo::System::ScopedLock hold(state->mutex);
        state->done = true;
        state->condition->Signal();
        return 0;
    };
    EXPECT_EQ(QUILM_UpdateEntry(&last, finish, &done), KELM_OK);
    while (!done.done) done.condition->Wait(mutex);
    EXPECT_EQ(alive, 0);
}

}  // namespace
