#include "platform/host_agent/task.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/log.h"
#include "platform/task_service/task_service.h"

namespace HostAgent {

using PexaTaskSvcLib::TASK_CREATED;
using PexaTaskSvcLib::TASK_ERROR;
using PexaTaskSvcLib::TASK_SUCCESS;
using Welmo::Ref;
using Welmo::System::ScopedLock;

Task::Task(const std::string& id, const std::string& name, bool cancelable, std::function<void()> onEnd)
    : ManagedObjectImpl(id), _onEnd(std::move(onEnd)), _info(new Kor::TaskInfo) {
    _info->task = _GetRef();
    _info->name = name;
    _info->cancelable = cancelable;
}

void Task::GetInfo(Ref<Kor::TaskInfo>& result) {
    const ScopedLock guard(_lock);
    result = _info->_Clone();
}

template <class Change>
bool Task::Assign(const char* what, Change change) {
    {
        const ScopedLock guard(_lock);
        if (_info->state >= TASK_SUCCESS) {
            Welmo::Service::Logger::sDefaultLogger->Log(
                Welmo::LEVEL_WARNING, "Ignored %1 of %2, which has already ended", what, _info->task->GetId());
            return false;
        }
        change(*_info);
    }
    _RecordAssign("info");
    return true;
}

void Task::SetDescription(Ardel::LocalizableMessage* description) {
    Assign("a new description", [&](Kor::TaskInfo& info) { info.description = description; });
}

void Task::SetProgress(int percent) {
    if (percent < 0 || percent > 100) Ardel::ThrowInvalidArgument("percent");
    Assign("the progress", [&](Kor::TaskInfo& info) { info.progress = percent; });
}

void Task::SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) {
    if (state < TASK_CREATED || state > TASK_ERROR) Ardel::ThrowInvalidArgument("state");
    if (fault != nullptr && state != TASK_ERROR) Ardel::ThrowInvalidArgument("fault");
    const bool assigned = Assign("a new state", [&](Kor::TaskInfo& info) {
        if (state < info.state) Ardel::ThrowInvalidArgument("state");
        info.state = state;
        info.result = result;
        info.error = fault;
        if (state == TASK_SUCCESS) info.progress = 100;
    });
    if (assigned && state >= TASK_SUCCESS) _onEnd();
}

void Task::Cancel() {
    if (!_info->cancelable) Ardel::ThrowNotSupported();
    Assign("the cancellation", [](Kor::TaskInfo& info) { info.cancelled = true; });
}

}  // namespace HostAgent
