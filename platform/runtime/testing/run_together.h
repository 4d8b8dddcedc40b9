// Several threads at once, for the tests that race on purpose.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "platform/runtime/thread.h"

namespace Welmo::Test {

/// Runs the function in as many threads, with the number of each, and returns when all have ended.
inline void RunTogether(int count, const std::function<void(int thread)>& function) {
    std::vector<std::unique_ptr<System::Thread>> threads;
    threads.reserve(static_cast<std::size_t>(count));
    for (int i = 0; i < count; i++) {
        threads.push_back(std::make_unique<System::Thread>("racer", [&function, i] { function(i); }));
    }
}

}  // namespace Welmo::Test
