/*
 * Lets four threads race on shared references, a guard and the log, then checks totals that a lost
 * update would change. Part counts its living instances, so a leaked object shows up as a wrong
 * number. The final checks rely on RunTogether() returning only after its threads have finished.
 */
#include "platform/runtime/object.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "platform/runtime/log.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/testing/run_together.h"

namespace Welmo {
namespace {

using Test::LogCapture;
using Test::RunTogether;

constexpr int kThreads = 4;
constexpr int kRounds = 2000;

class Part : public Counted {
public:
    Part() { sLiving++; }
    ~Part() override { sLiving--; }
    static inline std::atomic<int> sLiving{0};
};

TEST(ObjectRace, AtomicRefKeepsOnlyTheFirstInstalledObject) {
    std::vector<AtomicRef<Part>> slots(kRounds);
    std::vector<std::vector<Part*>> seen(kThreads);
    RunTogether(kThreads, [&](int thread) {
        for (AtomicRef<Part>& slot : slots) {
            Part* held = slot.Get();
            // Several threads can find the same slot empty and each create a Part. The lists match
            // only if the losers get the winner's pointer back, and 2000 Parts remain only if the
            // losers' own ones are deleted.
            seen[thread].push_back(held != nullptr ? held : slot.InstallIfEmpty(new Part));
        }
    });
    for (int thread = 1; thread < kThreads; thread++) EXPECT_EQ(seen[thread], seen[0]);
    EXPECT_EQ(Part::sLiving, kRounds);
    slots.clear();
    EXPECT_EQ(Part::sLiving, 0);
}

TEST(ObjectRace, AtomicGuardProtectsAReference) {
    AtomicGuard::Slot guard;
    Ref<Part> shared(new Part);
    RunTogether(kThreads, [&](int thread) {
        for (int i = 0; i < kRounds; i++) {
            // Declared before the guard and so destroyed after it: a Part that was swapped out is
            // released without the guard.
            Ref<Part> mine(thread % 2 == 0 ? new Part : nullptr);
            const AtomicGuard held(guard);
            if (mine) {
                shared.Swap(mine);
            } else {
                mine = shared;
            }
        }
    });
    EXPECT_EQ(Part::sLiving, 1);
}

TEST(ObjectRace, LogSinksAreAddedAndRemovedWhileThreadsLog) {
    LogCapture all;
    RunTogether(kThreads, [](int thread) {
        for (int i = 0; i < kRounds / 10; i++) {
            const LogCapture mine;
            Service::Logger::sDefaultLogger->Log(LEVEL_INFO, "thread %1 line %2", thread, i);
            EXPECT_EQ(mine.Count("thread " + std::to_string(thread) + " line " + std::to_string(i)), 1);
        }
    });
    EXPECT_EQ(all.Count("line"), kThreads * kRounds / 10);
}

}  // namespace
}  // namespace Welmo
