// Monitors the tasks of long operations, so that an operation stops when a client cancels its task.
#pragma once

#include <functional>
#include <string>

#include "platform/base_types/tasks.h"
#include "platform/object_framework/mo_ref.h"

namespace Pexa::PyPexaMOProviderUtil {

/// Called when `task` was canceled. `name` is the operation for which the task was created, for example
/// "kor.host.PexaSystem.removeDisk".
using TaskCancelCallback = std::function<void(Kor::Task* task, const std::string& name)>;

/// Must be called once, before any other function of this file.
void InitTaskMonitor();

/// Calls `cancelCallback` once, on a thread of the thread pool, when the task is canceled. If it was already canceled,
/// the call may come some time after this function has returned. Ignores `cancelCallback` if the task already has a
/// callback. Throws ManagedObjectNotFound if the task doesn't exist.
void RegisterTaskChangeListener(Kor::Task* task, TaskCancelCallback cancelCallback);
/// Does the same as RegisterTaskChangeListener(). In addition, if the task is already canceled, calls `cancelCallback`
/// before this function returns. The callback can therefore run twice.
void FollowTaskCancel(Kor::Task* task, const TaskCancelCallback& cancelCallback);
/// Removes the callback of the task. This happens automatically when the task ends.
void UnregisterTaskChangeListener(Ardel::MoRef* task);
/// Returns the callback of the task, or an empty function if there is none or if it was already called.
TaskCancelCallback GetTaskCancelCallback(const std::string& taskId);

/// Counts running tasks. As long as there are any, the daemon doesn't exit, even if it is idle.
void IncRunningTaskCount();
void DecRunningTaskCount();
int GetRunningTaskCount();

}  // namespace Pexa::PyPexaMOProviderUtil
