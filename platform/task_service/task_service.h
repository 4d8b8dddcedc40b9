// Notifies listeners of all changes to a task.
#pragma once

#include "platform/base_types/tasks.h"
#include "platform/object_framework/mo_ref.h"

namespace PexaTaskSvcLib {

/// The values of Kor::TaskState, as numbers. A task in one of the last two states has ended.
enum TaskState : int { TASK_CREATED = 0, TASK_RUNNING = 1, TASK_SUCCESS = 2, TASK_ERROR = 3 };

class TaskChangeListener : public virtual Welmo::Object {
public:
    /// Called with the current information about the task. If `destroyed` is true, the task no longer exists, and this
    /// is the last call.
    virtual void NotifyChange(Kor::TaskInfo* info, bool destroyed) = 0;
};

/// Notifies the listener of the task's current state, and then of every change. The calls come in order and one at a
/// time, and no lock is held during them. The listener may unregister itself during a call. Throws
/// ManagedObjectNotFound if the task doesn't exist.
void RegisterChangeListenerForPublicTask(Ardel::MoRef* task, TaskChangeListener* listener);
/// Ends the listener's notifications about this task. Doesn't wait for a call that is in progress. Does nothing if the
/// listener is null or isn't registered.
void UnregisterChangeListener(Ardel::MoRef* task, TaskChangeListener* listener);

}  // namespace PexaTaskSvcLib
