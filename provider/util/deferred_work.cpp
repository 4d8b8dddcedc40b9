/*
 * Gives work the operation id of the thread that schedules it, whether a pool thread runs it at
 * once or after a delay.
 */
#include "provider/util/deferred_work.h"

#include "platform/interpreter_bridge/op_id.h"
#include "platform/runtime/application.h"

namespace Pexa::PyPexaCommonUtil {

std::function<void()> WithOpId(const std::function<void()>& work) {
    // The id is read now and not when the work runs, because the pool thread doesn't have the
    // caller's id.
    return [opId = PyCppArdel::OpIdOnStack::GetOpId(), work] {
        const PyCppArdel::OpIdOnStack scope("", opId);
        work();
    };
}

void ScheduleWorkItemWrapper(const std::function<void()>& work) {
    Welmo::Service::GetApp()->GetThreadPool()->Post(WithOpId(work));
}

void ScheduleTimerWrapper(const std::function<void()>& work, std::int64_t delay,
                          Welmo::Ref<Welmo::System::ScheduledItem>& item) {
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [run = WithOpId(work)](Welmo::System::ScheduledItem*) { run(); }, delay, item);
}

}  // namespace Pexa::PyPexaCommonUtil
