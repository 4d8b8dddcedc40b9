#include <gtest/gtest.h>

#include <future>

#include "platform/runtime/application.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {
namespace {

// A cancel can't stop work that is just starting. This work must not run in place of the work that is requested next.
TEST(DelayedWork, RunsWorkRequestedAfterACancel) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const auto work = std::make_shared<DelayedWork>(0s);
    for (int round = 0; round < 20'000; ++round) {
        work->Request([work] {});
        for (int pause = round % 200; pause > 0; --pause) work->IsWaiting();
        work->Cancel();
        const auto done = std::make_shared<std::promise<void>>();
        ASSERT_TRUE(work->Request([work, done] { done->set_value(); }));
        done->get_future().wait();
    }
}

}  // namespace
}  // namespace Hostsvc
