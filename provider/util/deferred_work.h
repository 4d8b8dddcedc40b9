// Work that runs later on the application's thread pool, under the operation id of whoever posted it. Templates,
// because the log names work by the type of its function.
#pragma once

#include <chrono>
#include <functional>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/runtime/application.h"

using namespace std::chrono_literals;  // 30s, 200ms

namespace Pexa::PyPexaCommonUtil {

/// The same work under the operation id of the thread that calls this.
template <class Work>
std::function<void()> WithOpId(const Work& work) {
    return [opId = PyCppArdel::OpIdOnStack::GetOpId(), work] {
        const PyCppArdel::OpIdOnStack scope("", opId);
        work();
    };
}

/// Runs the work as soon as a pool thread is free. Throws when the pool takes no more work; nothing is queued then.
template <class Work>
void ScheduleWorkItemWrapper(const Work& work) {
    Welmo::Service::GetApp()->GetThreadPool()->Post(WithOpId(work));
}

/// Runs the work once, after this delay. The item is for cancelling it.
template <class Work>
void ScheduleTimerWrapper(const Work& work, std::chrono::microseconds delay,
                          Welmo::Ref<Welmo::System::ScheduledItem>& item) {
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [run = WithOpId(work)](Welmo::System::ScheduledItem*) { run(); }, delay.count(), item);
}

}  // namespace Pexa::PyPexaCommonUtil
