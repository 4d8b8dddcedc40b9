#include "platform/host_agent/tasks.h"

#include <random>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log.h"
#include "platform/task_service/task_service.h"

namespace HostAgent {

using PexaTaskSvcLib::TASK_CREATED;
using PexaTaskSvcLib::TASK_ERROR;
using PexaTaskSvcLib::TASK_SUCCESS;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::int64_t kKeepEndedMicros = 600'000'000;

/// Chance and not the time: a clock may show the same moment at two starts.
std::string MakeIdPrefix() {
    std::random_device device;
    return "task-" + std::to_string(std::uniform_int_distribution<std::uint64_t>()(device)) + "-";
}

}  // namespace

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
            Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "%1 of %2 comes after its end", what,
                                                        _info->task->GetId());
            return false;
        }
        change(*_info);
    }
    _RecordAssign("info");
    return true;
}

void Task::SetDescription(Ardel::LocalizableMessage* description) {
    Assign("A description", [&](Kor::TaskInfo& info) { info.description = description; });
}

void Task::SetProgress(int percent) {
    if (percent < 0 || percent > 100) Ardel::ThrowInvalidArgument("percent");
    Assign("Progress", [&](Kor::TaskInfo& info) { info.progress = percent; });
}

void Task::SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) {
    if (state < TASK_CREATED || state > TASK_ERROR) Ardel::ThrowInvalidArgument("state");
    if (fault != nullptr && state != TASK_ERROR) Ardel::ThrowInvalidArgument("fault");
    const bool assigned = Assign("A state", [&](Kor::TaskInfo& info) {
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
    Assign("A cancel", [](Kor::TaskInfo& info) { info.cancelled = true; });
}

TaskManager::TaskManager() : ManagedObjectImpl("ha-taskmgr"), _idPrefix(MakeIdPrefix()) {}

void TaskManager::CreateTask(const std::string& name, bool cancelable, Ref<Ardel::MoRef>& result) {
    Ref<Task> task;
    {
        const ScopedLock guard(_lock);
        const int number = ++_lastNumber;
        // The task may end after the agent. Until then they hold each other.
        task = new Task(_idPrefix + std::to_string(number), name, cancelable,
                        [self = Ref<TaskManager>(this), number] { self->ForgetLater(number); });
        _tasks[number] = task;
    }
    Ardel::GetAdapterServer()->Register(task.Get());
    result = task->_GetRef();
}

std::vector<Ref<Kor::TaskInfo>> TaskManager::GetTasks() const {
    const ScopedLock guard(_lock);
    std::vector<Ref<Kor::TaskInfo>> all;
    for (const auto& [number, task] : _tasks) task->GetInfo(all.emplace_back());
    return all;
}

void TaskManager::ForgetLater(int number) {
    const Ref<TaskManager> self(this);
    Ref<Welmo::System::ScheduledItem> item;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [self, number](Welmo::System::ScheduledItem*) { self->Forget(number); }, kKeepEndedMicros, item);
}

void TaskManager::Forget(int number) {
    Ref<Task> task;
    {
        const ScopedLock guard(_lock);
        const auto found = _tasks.find(number);
        if (found == _tasks.end()) return;
        task = found->second;
        _tasks.erase(found);
    }
    Ardel::GetAdapterServer()->Unregister(task.Get());
    task->_RecordAssign("info");  // who still follows it learns that it is gone
}

void TaskManager::Clear() {
    std::map<int, Ref<Task>> tasks;
    {
        const ScopedLock guard(_lock);
        tasks.swap(_tasks);
    }
    for (const auto& [number, task] : tasks) Ardel::GetAdapterServer()->Unregister(task.Get());
}

}  // namespace HostAgent
