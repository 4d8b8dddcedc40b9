// Runs work later on the application's thread pool. The work's log messages contain the operation id of the thread that
// scheduled it. These functions are templates because the log identifies work by the type of its function.
#pragma once

#include <chrono>
#include <functional>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/runtime/application.h"

using namespace std::chrono_literals;  // for durations such as 30s and 200ms

namespace Pexa::PyPexaCommonUtil {

/// Returns a function that does the work under the operation id of the thread that calls WithOpId().
template <class Work>
std::function<void()> WithOpId(const Work& work) {
    return [opId = PyCppArdel::OpIdOnStack::GetOpId(), work] {
        const PyCppArdel::OpIdOnStack scope("", opId);
        work();
    };
}

/// Runs the work as soon as a thread of the pool is free. Throws an exception and doesn't run the work if the pool has
/// shut down.
template <class Work>
void ScheduleWorkItemWrapper(const Work& work) {
    Welmo::Service::GetApp()->GetThreadPool()->Post(WithOpId(work));
}

/// Runs the work once after the delay. Sets `item` before the work can start. To cancel the work, call
/// `item->Cancel()`. Throws an exception if the pool has shut down.
template <class Work>
void ScheduleTimerWrapper(const Work& work, std::chrono::microseconds delay,
                          Welmo::Ref<Welmo::System::ScheduledItem>& item) {
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [run = WithOpId(work)](Welmo::System::ScheduledItem*) { run(); }, delay.count(), item);
}

}  // namespace Pexa::PyPexaCommonUtil
