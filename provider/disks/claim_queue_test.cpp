#include "provider/disks/claim_queue.h"

#include <gtest/gtest.h>

#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"

namespace Hostsvc {
namespace {

using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;

struct Request {
    std::int32_t doWait = 0;
};

TEST(ClaimQueue, KeepsARequestThatArrivesWhileAnEqualOneIsServed) {
    const SimulatedClock clock;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const Welmo::Ref<Welmo::ObjectImpl> owner(new Welmo::ObjectImpl);
    int served = 0;
    ClaimQueue<Request> queue({.isSame = [](const Request&, const Request&) { return true; },
                               .mustBeServed = [](const Request&) { return false; },
                               .serve =
                                   [&](const Request&) {
                                       if (++served == 1) queue.Add({.doWait = 100}, owner);
                                       return true;
                                   }});
    queue.Add({}, owner);
    SimulatedClock::Advance(99 * kSecond);
    EXPECT_EQ(served, 1);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(served, 2);
    SimulatedClock::Advance(1000 * kSecond);
    EXPECT_EQ(served, 2);
}

}  // namespace
}  // namespace Hostsvc
