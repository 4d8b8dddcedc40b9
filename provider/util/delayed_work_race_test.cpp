#include <gtest/gtest.h>

#include <future>

#include "platform/runtime/application.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {
namespace {

// Work that is just beginning can't be cancelled any more, and must not take the turn of what is asked for next.
TEST(DelayedWork, WhatIsAskedForAfterACancelIsDone) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    DelayedWork work(0s);
    for (int round = 0; round < 20'000; ++round) {
        work.Request([] {});
        for (int pause = round % 200; pause > 0; --pause) work.IsWaiting();
        work.Cancel();
        const auto done = std::make_shared<std::promise<void>>();
        ASSERT_TRUE(work.Request([done] { done->set_value(); }));
        done->get_future().wait();
    }
}

}  // namespace
}  // namespace Hostsvc
