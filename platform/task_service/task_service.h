// Tells who follows a task of every change to it.
#pragma once

#include "platform/base_types/tasks.h"
#include "platform/object_framework/mo_ref.h"

namespace PexaTaskSvcLib {

/// The numbers of Kor::TaskState, as task information carries them. The last two are final.
enum TaskState : int { TASK_CREATED = 0, TASK_RUNNING = 1, TASK_SUCCESS = 2, TASK_ERROR = 3 };

class TaskChangeListener : public virtual Welmo::Object {
public:
    /// The task's present information. With destroyed, the task is gone and this is the last call.
    virtual void NotifyChange(Kor::TaskInfo* info, bool destroyed) = 0;
};

/// The listener is told the task's present state, then every change. Its calls come in order, one at a time, without a
/// lock held; it may unregister itself inside one. Throws ManagedObjectNotFound for an unknown task.
void RegisterChangeListenerForPublicTask(Ardel::MoRef* task, TaskChangeListener* listener);
/// Null or unknown listeners are passed over.
void UnregisterChangeListener(Ardel::MoRef* task, TaskChangeListener* listener);

}  // namespace PexaTaskSvcLib
