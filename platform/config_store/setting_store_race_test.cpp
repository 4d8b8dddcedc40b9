/*
 * Runs transactions from four threads at once, with a new connection for each round, and checks
 * that they neither overwrite each other's work nor become visible in part. Each transaction
 * raises a counter and stores it in two objects. A lost update shows in the final count, and a
 * partly visible transaction as two different numbers.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <memory>
#include <vector>

#include "platform/config_store/setting_store.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"

namespace TekuSettingStore {
namespace {

constexpr int kRounds = 25;

SettingStoreObjectId Id(const std::string& instance) { return {"key", "group", "component", instance}; }

int64_t Number(SettingStore& store, const std::string& instance) {
    int64_t number = 0;
    if (const auto object = store.GetObject(Id(instance))) object->GetValue("number", number);
    return number;
}

void Write(SettingStore& store, const std::string& instance, int64_t number) {
    const auto object = std::make_shared<SettingStoreObject>(Id(instance));
    object->SetValue("number", number);
    store.SetObject(object, 0);
}

TEST(SettingStoreRace, TransactionsOfSeveralThreadsDontOverlap) {
    const Welmo::Test::RootFolder root;
    std::atomic<int> differing = 0;
    {
        // The block ends the lifetime of the threads before the results are checked.
        std::array<std::unique_ptr<Welmo::System::Thread>, 4> threads;
        for (auto& thread : threads) {
            thread = std::make_unique<Welmo::System::Thread>("writer", [&] {
                for (int round = 0; round < kRounds; ++round) {
                    const auto store = SettingStore::GetStore(sGlobalNamespace);
                    store->BeginTransaction();
                    // Read inside the transaction. Otherwise, two threads could both read 7 and
                    // both write 8.
                    const int64_t next = Number(*store, "a") + 1;
                    Write(*store, "a", next);
                    Write(*store, "b", next);
                    store->CommitTransaction();
                    std::vector<int64_t> numbers;
                    for (const auto& object : store->GetObjects(FilterSpecObject(Id("")))) {
                        object->GetValue("number", numbers.emplace_back());
                    }
                    // Another thread may have committed since, so the numbers needn't equal next,
                    // only each other.
                    if (numbers.size() != 2 || numbers[0] != numbers[1]) ++differing;
                }
            });
        }
    }
    EXPECT_EQ(Number(*SettingStore::GetStore(sGlobalNamespace), "a"), 4 * kRounds);
    EXPECT_EQ(differing, 0);
}

}  // namespace
}  // namespace TekuSettingStore
