#include "platform/host_agent/task.h"

#include "platform/base_types/faults.h"
#include "platform/object_framework/base_faults.h"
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
bool Task::Assign(Change change) {
    {
        const ScopedLock guard(_lock);
        if (_info->state >= TASK_SUCCESS) return false;
        change(*_info);
    }
    _RecordAssign("info");
    return true;
}

template <class Change>
void Task::Update(Change change) {
    if (Assign(change)) return;
    Ardel::ThrowFaultWithMsg<Kor::Fault::InvalidState>("The task " + _GetRef()->GetId() + " has already ended");
}

void Task::SetDescription(Ardel::LocalizableMessage* description) {
    Update([&](Kor::TaskInfo& info) { info.description = description; });
}

void Task::SetProgress(int percent) {
    if (percent < 0 || percent > 100) Ardel::ThrowInvalidArgument("percent");
    Update([&](Kor::TaskInfo& info) { info.progress = percent; });
}

void Task::SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) {
    if (state < TASK_CREATED || state > TASK_ERROR) Ardel::ThrowInvalidArgument("state");
    if (fault != nullptr && state != TASK_ERROR) Ardel::ThrowInvalidArgument("fault");
    Update([&](Kor::TaskInfo& info) {
        if (state < info.state) Ardel::ThrowInvalidArgument("state");
        info.state = state;
        info.result = result;
        info.error = fault;
        if (state == TASK_SUCCESS) info.progress = 100;
    });
    if (state >= TASK_SUCCESS) _onEnd();
}

void Task::Cancel() {
    if (!_info->cancelable) Ardel::ThrowNotSupported();
    Assign([](Kor::TaskInfo& info) { info.cancelled = true; });
}

}  // namespace HostAgent
