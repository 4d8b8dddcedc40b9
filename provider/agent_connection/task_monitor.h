// Follows the tasks of long operations, so that a cancel reaches the operation.
#pragma once

#include <functional>
#include <string>

#include "platform/base_types/tasks.h"
#include "platform/object_framework/mo_ref.h"

namespace Pexa::PyPexaMOProviderUtil {

/// Takes the task and its name, which says what created it: "kor.host.PexaSystem.removeDisk".
using TaskCancelCallback = std::function<void(Kor::Task* task, const std::string& name)>;

/// Called once, before everything else here.
void InitTaskMonitor();

/// Runs the callback once, on a pool thread, when the task is cancelled, also when it was before this call. Registering
/// a task again keeps the first callback. Throws what the task service throws.
void RegisterTaskChangeListener(Kor::Task* task, TaskCancelCallback cancelCallback);
/// The same for work that begins now: when the task was cancelled before, the callback has run when this returns. It
/// may run twice.
void FollowTaskCancel(Kor::Task* task, const TaskCancelCallback& cancelCallback);
/// Done by itself when the task ends.
void UnregisterTaskChangeListener(Ardel::MoRef* task);
/// The callback that waits for this task's cancel; empty when there is none.
TaskCancelCallback GetTaskCancelCallback(const std::string& taskId);

/// The tasks for which the idle daemon stays alive.
void IncRunningTaskCount();
void DecRunningTaskCount();
int GetRunningTaskCount();

}  // namespace Pexa::PyPexaMOProviderUtil
