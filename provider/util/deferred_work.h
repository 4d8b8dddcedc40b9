// Work that runs later on the application's thread pool, under the operation id of whoever posted it.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/runtime/object.h"
#include "platform/runtime/thread_pool.h"

namespace Pexa::PyPexaCommonUtil {

/// The same work under the operation id of the thread that calls this.
std::function<void()> WithOpId(const std::function<void()>& work);

/// Runs the work as soon as a pool thread is free. Throws when the pool takes no more work; nothing is queued then.
void ScheduleWorkItemWrapper(const std::function<void()>& work);

/// Runs the work once, after this many microseconds. The item is for cancelling it.
void ScheduleTimerWrapper(const std::function<void()>& work, std::int64_t delay,
                          Welmo::Ref<Welmo::System::ScheduledItem>& item);

}  // namespace Pexa::PyPexaCommonUtil
