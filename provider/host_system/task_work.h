// Runs work that continues after an API call has returned. The client can follow this work through a task of the host
// agent.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/thread_pool.h"
#include "provider/host_system/provider.h"

namespace Hostsvc {

/// Returns a stub that represents the host agent's task with this id. Doesn't check whether the task exists. If it
/// doesn't, the stub's functions throw a fault.
Welmo::Ref<Kor::Task> GetTask(const std::string& id);

/// Runs the work on a thread of the application's pool. If `queue` isn't null, the work first waits there for its turn.
/// In log messages, the work has the caller's operation id. While the work is waiting or running, the daemon doesn't
/// count as idle, so it doesn't exit. Throws an exception and posts nothing if the application is shutting down.
void PostWork(const std::function<void()>& work, Welmo::System::WorkQueue* queue = nullptr);

/// Selects how the host agent is updated before a task ends. WithoutConfig makes the agent refresh its information
/// about the storage datastore. WithConfig also sends it the host's configuration.
enum class FinalRefresh { None, WithoutConfig, WithConfig };

/// An operation that runs as a task.
struct TaskOperation {
    std::string name;  // for log messages
    std::function<void(Kor::Task* task, Welmo::Ref<Ardel::Any>& result)> run;
    FinalRefresh refresh = FinalRefresh::WithConfig;
};

/// Posts the operation, and ends the task when the operation has ended. The task succeeds with the operation's result,
/// or fails with the fault that the operation threw. If the application is shutting down, the task fails at once, and
/// this function throws an exception.
void PostTask(const Welmo::Ref<PexaSystemProvider>& provider, const Welmo::Ref<Kor::Task>& task,
              const TaskOperation& operation, Welmo::System::WorkQueue* queue);

/// Runs an operation that normally ends the task itself. If the operation throws an exception instead, ends the task
/// with a fault.
void RunSelfEndingTask(const char* name, Kor::Task* task, const std::function<void()>& operation);

}  // namespace Hostsvc
