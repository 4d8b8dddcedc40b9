#include "provider/agent_connection/task_monitor.h"

#include <atomic>
#include <unordered_map>

#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"
#include "platform/task_service/task_service.h"
#include "provider/util/deferred_work.h"

namespace Pexa::PyPexaMOProviderUtil {

using PexaTaskSvcLib::TASK_SUCCESS;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

class TaskChangeListener : public PexaTaskSvcLib::TaskChangeListener, public Welmo::ObjectImpl {
public:
    explicit TaskChangeListener(Ardel::MoRef* task) : _task(task) {}
    void NotifyChange(Kor::TaskInfo* info, bool destroyed) override;

private:
    const Ref<Ardel::MoRef> _task;
};

struct Entry {
    Ref<Kor::Task> task;
    TaskCancelCallback cancelCallback;
    Ref<TaskChangeListener> listener;
};

/// All monitored tasks by their ids. The lock is only held to read or change `entries`.
struct Registry {
    Ref<Welmo::Service::Logger> logger;
    Welmo::System::MutexValue lock;
    std::unordered_map<std::string, Entry> entries;
};

Registry& GetRegistry() {
    static Registry* const registry = new Registry;
    return *registry;
}

/// Removes the task's entry and returns it. Returns an empty entry if the task has none.
Entry TakeEntry(const std::string& taskId) {
    Registry& registry = GetRegistry();
    Entry entry;
    const ScopedLock guard(registry.lock);
    const auto found = registry.entries.find(taskId);
    if (found == registry.entries.end()) return entry;
    entry = std::move(found->second);
    registry.entries.erase(found);
    return entry;
}

std::atomic<int> sRunningTasks{0};

void TaskChangeListener::NotifyChange(Kor::TaskInfo* info, bool destroyed) {
    Registry& registry = GetRegistry();
    if (destroyed) {
        registry.logger->Log(Welmo::LEVEL_INFO, "Task %1 already destroyed", _task->GetId());
        UnregisterTaskChangeListener(_task.Get());
        return;
    }
    if (info == nullptr) return;  // the host agent returned no information
    if (info->cancelled) {
        Ref<Kor::Task> task;
        TaskCancelCallback callback;
        {
            const ScopedLock guard(registry.lock);
            const auto found = registry.entries.find(_task->GetId());
            if (found != registry.entries.end()) {
                task = found->second.task;
                callback.swap(found->second.cancelCallback);  // so that later notifications don't call it again
            }
        }
        if (callback) {
            registry.logger->Log(Welmo::LEVEL_INFO, "Task %1 cancelled, invoking cancel callback", _task->GetId());
            PyPexaCommonUtil::ScheduleWorkItemWrapper(
                [task, callback, name = info->name] { callback(task.Get(), name); });
        }
    }
    if (info->state >= TASK_SUCCESS) UnregisterTaskChangeListener(_task.Get());
}

}  // namespace

void InitTaskMonitor() {
    Registry& registry = GetRegistry();
    registry.logger = Welmo::Service::Logger::CreateLogger(nullptr, "TaskMon");
    registry.logger->Log(Welmo::LEVEL_VERBOSE, "Task Monitor initialized.");
}

void RegisterTaskChangeListener(Kor::Task* task, TaskCancelCallback cancelCallback) {
    Registry& registry = GetRegistry();
    const Ref<Ardel::MoRef> ref(task->_GetRef());
    const Ref<TaskChangeListener> listener(new TaskChangeListener(ref.Get()));
    registry.logger->Log(Welmo::LEVEL_VERBOSE, "Registering task listener %1 for task %2", listener, ref->GetId());
    bool isNew = false;
    {
        const ScopedLock guard(registry.lock);
        isNew =
            registry.entries.try_emplace(ref->GetId(), Entry{Ref<Kor::Task>(task), std::move(cancelCallback), listener})
                .second;
    }
    // If the registration below fails, remove the entry. It would never be notified of the task's end, and would
    // prevent a later task with the same id from registering its callback.
    Welmo::OnExit removeEntry([&] {
        if (isNew) TakeEntry(ref->GetId());
    });
    PexaTaskSvcLib::RegisterChangeListenerForPublicTask(ref.Get(), listener.Get());
    removeEntry.Dismiss();
}

void FollowTaskCancel(Kor::Task* task, const TaskCancelCallback& cancelCallback) {
    RegisterTaskChangeListener(task, cancelCallback);
    Ref<Kor::TaskInfo> info;
    task->GetInfo(info);
    if (info && info->cancelled) cancelCallback(task, info->name);
}

void UnregisterTaskChangeListener(Ardel::MoRef* task) {
    const Registry& registry = GetRegistry();
    const Entry entry = TakeEntry(task->GetId());
    registry.logger->Log(Welmo::LEVEL_INFO, "Unregistering task listener %1 for task %2", entry.listener,
                         task->GetId());
    try {
        PexaTaskSvcLib::UnregisterChangeListener(task, entry.listener.Get());
    } catch (const Welmo::Exception& e) {
        registry.logger->Log(Welmo::LEVEL_ERROR, "Error while unregistering task %1: %2", task->GetId(), e);
    }
}

TaskCancelCallback GetTaskCancelCallback(const std::string& taskId) {
    Registry& registry = GetRegistry();
    const ScopedLock guard(registry.lock);
    const auto found = registry.entries.find(taskId);
    return found != registry.entries.end() ? found->second.cancelCallback : TaskCancelCallback();
}

void IncRunningTaskCount() { sRunningTasks++; }
void DecRunningTaskCount() { sRunningTasks--; }
int GetRunningTaskCount() { return sRunningTasks; }

}  // namespace Pexa::PyPexaMOProviderUtil
