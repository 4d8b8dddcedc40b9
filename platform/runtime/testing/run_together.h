// Runs several threads at the same time, for tests that look for race conditions.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "platform/runtime/thread.h"

namespace Welmo::Test {

/// Calls the function in `count` threads at the same time, and returns when all have ended. `thread` is the number of
/// the thread, from 0.
inline void RunTogether(int count, const std::function<void(int thread)>& function) {
    std::vector<std::unique_ptr<System::Thread>> threads;
    threads.reserve(static_cast<std::size_t>(count));
    for (int i = 0; i < count; i++) {
        threads.push_back(std::make_unique<System::Thread>("racer", [&function, i] { function(i); }));
    }
}

}  // namespace Welmo::Test
