// Starts the background operations of the module's functions.
#pragma once

#include "provider/host_system/task_work.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {

using Hostsvc::FinalRefresh;
using Hostsvc::GetTask;
using Hostsvc::PostWork;
using Hostsvc::RunSelfEndingTask;

/// Starts an operation in the background. When it has ended, ends the task `taskId` with its result or fault. If
/// `queue` is null, the operation runs on any thread of the thread pool. The name in `counter` identifies the operation
/// in the log.
inline void PostTask(const CallCounter& counter, const std::string& taskId,
                     const std::function<void(Kor::Task* task, Welmo::Ref<Ardel::Any>& result)>& operation,
                     FinalRefresh refresh = FinalRefresh::WithConfig, Welmo::System::WorkQueue* queue = nullptr) {
    const char* name = counter.name + 2;  // skips the prefix "Py"
    Hostsvc::PostTask(GetModule().provider, GetTask(taskId), {name, operation, refresh}, queue);
}

}  // namespace PyPexa
