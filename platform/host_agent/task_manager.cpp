#include "platform/host_agent/task_manager.h"

#include <algorithm>
#include <random>

#include "platform/object_framework/adapter_server.h"
#include "platform/runtime/application.h"

namespace HostAgent {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::int64_t kKeepEndedMicros = 600'000'000;
constexpr std::size_t kMaxEnded = 10'000;

/// Returns a random prefix for the ids of this manager's tasks. The start time wouldn't be unique: if the host's clock
/// is set back, the agent can start at the same time twice.
std::string MakeIdPrefix() {
    std::random_device device;
    return "task-" + std::to_string(std::uniform_int_distribution<std::uint64_t>()(device)) + "-";
}

}  // namespace

TaskManager::TaskManager() : ManagedObjectImpl("ha-taskmgr"), _idPrefix(MakeIdPrefix()) {}

void TaskManager::CreateTask(const std::string& name, bool cancelable, Ref<Ardel::MoRef>& result) {
    result = MakeTask(name, cancelable)->_GetRef();
}

Ref<Task> TaskManager::MakeTask(const std::string& name, bool cancelable) {
    Ref<Task> task;
    {
        const ScopedLock guard(_lock);
        const int number = ++_lastNumber;
        // The task may end after the agent has been destroyed, so its callback keeps this manager alive. Remove() and
        // Clear() break the cycle of references between the two.
        task = new Task(_idPrefix + std::to_string(number), name, cancelable,
                        [self = Ref<TaskManager>(this), number] { self->RemoveLater(number); });
        _tasks[number] = task;
    }
    Ardel::GetAdapterServer()->Register(task.Get());
    return task;
}

std::vector<Ref<Kor::TaskInfo>> TaskManager::GetTasks() const {
    const ScopedLock guard(_lock);
    std::vector<Ref<Kor::TaskInfo>> all;
    for (const auto& [number, task] : _tasks) task->GetInfo(all.emplace_back());
    return all;
}

void TaskManager::RemoveLater(int number) {
    const Ref<TaskManager> self(this);
    Ref<Welmo::System::ScheduledItem> removal;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [self, number](Welmo::System::ScheduledItem*) { self->Remove(number); }, kKeepEndedMicros, removal);
    EndedTask oldest;
    {
        const ScopedLock guard(_lock);
        _ended.push_back({number, removal});
        if (_ended.size() <= kMaxEnded) return;
        oldest = _ended.front();
        _ended.pop_front();
    }
    oldest.removal->Cancel();
    Remove(oldest.number);
}

void TaskManager::Remove(int number) {
    Ref<Task> task;
    {
        const ScopedLock guard(_lock);
        const auto ended = std::ranges::find(_ended, number, &EndedTask::number);
        if (ended != _ended.end()) _ended.erase(ended);
        const auto found = _tasks.find(number);
        if (found == _tasks.end()) return;
        task = found->second;
        _tasks.erase(found);
    }
    Ardel::GetAdapterServer()->Unregister(task.Get());
    task->_RecordAssign("info");  // tells clients that still follow the task that it no longer exists
}

void TaskManager::Clear() {
    std::map<int, Ref<Task>> tasks;
    {
        const ScopedLock guard(_lock);
        tasks.swap(_tasks);
        _ended.clear();
    }
    for (const auto& [number, task] : tasks) Ardel::GetAdapterServer()->Unregister(task.Get());
}

}  // namespace HostAgent
