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

/// The followed tasks by their id. Its lock is held for nothing else.
struct Registry {
    Ref<Welmo::Service::Logger> logger;
    Welmo::System::MutexValue lock;
    std::unordered_map<std::string, Entry> entries;
};

Registry& GetRegistry() {
    static Registry* const registry = new Registry;
    return *registry;
}

/// The entry, which is then no longer there; an empty one when there was none.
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
    if (info->cancelled) {
        Ref<Kor::Task> task;
        TaskCancelCallback callback;
        {
            const ScopedLock guard(registry.lock);
            const auto found = registry.entries.find(_task->GetId());
            if (found != registry.entries.end()) {
                task = found->second.task;
                callback.swap(found->second.cancelCallback);  // a later notice finds nothing to run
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
    // An entry that nobody notifies would stay, and keep the callback of a later task of that id out.
    Welmo::OnExit takeBack([&] {
        if (isNew) TakeEntry(ref->GetId());
    });
    PexaTaskSvcLib::RegisterChangeListenerForPublicTask(ref.Get(), listener.Get());
    takeBack.Dismiss();
}

void FollowTaskCancel(Kor::Task* task, const TaskCancelCallback& cancelCallback) {
    RegisterTaskChangeListener(task, cancelCallback);
    Ref<Kor::TaskInfo> info;
    task->GetInfo(info);
    if (info->cancelled) cancelCallback(task, info->name);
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
