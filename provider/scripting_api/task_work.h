// Work that goes on after a module function has returned, and ends the task that the caller follows.
#pragma once

#include <functional>
#include <string>

#include "platform/base_types/tasks.h"
#include "platform/object_framework/any.h"
#include "platform/runtime/thread_pool.h"
#include "provider/scripting_api/calling.h"

namespace PyPexa {

/// The host agent's task of this id. It isn't asked yet: whether there is such a task shows later.
Welmo::Ref<Kor::Task> GetTask(const std::string& id);

/// Runs the work on a pool thread, or else as an item of the queue, under the caller's operation id. It keeps the
/// daemon alive.
void PostWork(const std::function<void()>& work, Welmo::System::WorkQueue* queue = nullptr);

/// How the host agent is asked to look at the storage datastore again before a task ends.
enum class DatastoreRefresh { None, WithoutConfig, WithConfig };

using TaskOperation = std::function<void(Kor::Task* task, Welmo::Ref<Ardel::Any>& result)>;

/// Posts an operation for the task of this id: it is ended in success with the result, or with the fault that the
/// operation threw. The counter's function gives its name to the log.
void PostTask(const CallCounter& counter, const std::string& taskId, const TaskOperation& operation,
              DatastoreRefresh refresh = DatastoreRefresh::WithConfig, Welmo::System::WorkQueue* queue = nullptr);

/// For operations that end the task themselves: it is ended here when they throw.
void RunSelfEndingTask(const char* name, Kor::Task* task, const std::function<void()>& operation);

}  // namespace PyPexa
