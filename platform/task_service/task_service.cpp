/*
 * Connects listeners to property watches on tasks. A table holds one watch for each pair of task
 * id and listener, so registering a pair again replaces its watch, and unregistering cancels only
 * that one. When a watch fires, the task's information is read anew and passed to the listener.
 * Once the task is gone, the entry is removed before the listener's last call.
 */
#include "platform/task_service/task_service.h"

#include <map>
#include <string>
#include <utility>

#include "platform/interpreter_bridge/py_mo_manager.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/property_watch.h"
#include "platform/runtime/application.h"
#include "platform/runtime/locks.h"

namespace PexaTaskSvcLib {

namespace {

using Welmo::Ref;
using Key = std::pair<std::string, const TaskChangeListener*>;

struct Listeners {
    static Listeners& Instance() {
        static Listeners* const listeners = new Listeners;
        return *listeners;
    }
    // Guards the table only. It isn't held while a watch is canceled or a listener is called, so a
    // listener may unregister itself.
    Welmo::System::MutexValue lock;
    std::map<Key, Ref<Ardel::Watch>> watches;
};

/// Reads the task's current state and passes it to the listener. The state may be newer than the change that caused
/// this call.
void Notify(const Ref<Ardel::MoRef>& task, const Ref<TaskChangeListener>& listener) {
    Ref<Kor::TaskInfo> info;
    bool destroyed = false;
    try {
        const auto stub = PyCppArdel::MoManager::CreatePyMoStub(task.Get());
        dynamic_cast<Kor::Task&>(*stub).GetInfo(info);
    } catch (const Ardel::Fault::ManagedObjectNotFound::Exception&) {
        destroyed = true;
        // The task can no longer be queried, so this information contains little more than its
        // reference.
        info = new Kor::TaskInfo;
        info->task = task;
        UnregisterChangeListener(task.Get(), listener.Get());
    }
    listener->NotifyChange(info.Get(), destroyed);
}

}  // namespace

void RegisterChangeListenerForPublicTask(Ardel::MoRef* task, TaskChangeListener* listener) {
    // The watch's callback captures these references, which keep the task reference and the
    // listener alive as long as the callback exists.
    const Ref<Ardel::MoRef> heldTask(task);
    const Ref<TaskChangeListener> heldListener(listener);
    if (!Welmo::Service::GetApp()->Find(task->GetId())) {
        Ref<Ardel::Fault::ManagedObjectNotFound> fault(new Ardel::Fault::ManagedObjectNotFound);
        fault->object = task;
        fault->Raise();
    }
    Ref<Ardel::Watch> watch = Ardel::WatchProperties(
        task->GetId(), [heldTask, heldListener](const std::string&) { Notify(heldTask, heldListener); });
    {
        Listeners& listeners = Listeners::Instance();
        const Welmo::System::ScopedLock guard(listeners.lock);
        // After the swap, `watch` holds the earlier watch of this pair, or null if the entry is
        // new.
        listeners.watches[{task->GetId(), listener}].Swap(watch);
    }
    if (watch) watch->Cancel();  // the same listener was registered before
    // Send the current state as if it had just changed, so that it comes before all later changes.
    Ardel::NotifyAssigned(task->GetId(), "info");
}

void UnregisterChangeListener(Ardel::MoRef* task, TaskChangeListener* listener) {
    // Keeps the watch alive after its entry is erased, so that it can be canceled without the
    // lock.
    Ref<Ardel::Watch> watch;
    {
        Listeners& listeners = Listeners::Instance();
        const Welmo::System::ScopedLock guard(listeners.lock);
        const auto found = listeners.watches.find({task->GetId(), listener});
        if (found == listeners.watches.end()) return;
        watch = found->second;
        listeners.watches.erase(found);
    }
    watch->Cancel();
}

}  // namespace PexaTaskSvcLib
