// Work that goes on after a call has returned, and ends the task that the caller follows.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/thread_pool.h"
#include "provider/host_system/provider.h"

namespace Hostsvc {

/// The host agent's task of this id. It isn't asked yet: whether there is such a task shows later.
Welmo::Ref<Kor::Task> GetTask(const std::string& id);

/// Runs the work on a pool thread, or else as an item of the queue, under the caller's operation id. It keeps the
/// daemon alive. Throws when no more work is taken; nothing is posted then.
void PostWork(const std::function<void()>& work, Welmo::System::WorkQueue* queue = nullptr);

/// How the host agent is asked to look at the storage datastore again before a task ends.
enum class FinalRefresh { None, WithoutConfig, WithConfig };

/// What a task stands for.
struct TaskOperation {
    std::string name;  // in the log
    std::function<void(Kor::Task* task, Welmo::Ref<Ardel::Any>& result)> run;
    FinalRefresh refresh = FinalRefresh::WithConfig;
};

/// Posts an operation for the task: it is ended in success with the result, or with the fault that the operation threw.
/// Throws when no more work is taken; the task has ended then, too.
void PostTask(const Welmo::Ref<PexaSystemProvider>& provider, const Welmo::Ref<Kor::Task>& task,
              const TaskOperation& operation, Welmo::System::WorkQueue* queue);

/// For operations that end the task themselves: it is ended here when they throw.
void RunSelfEndingTask(const char* name, Kor::Task* task, const std::function<void()>& operation);

}  // namespace Hostsvc
