// The tasks that the module's functions leave behind.
#pragma once

#include "provider/host_system/task_work.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {

using Hostsvc::FinalRefresh;
using Hostsvc::GetTask;
using Hostsvc::PostWork;
using Hostsvc::RunSelfEndingTask;

/// Posts an operation for the task of this id, whose end is seen to. The counter's function gives its name to the log.
inline void PostTask(const CallCounter& counter, const std::string& taskId,
                     const std::function<void(Kor::Task* task, Welmo::Ref<Ardel::Any>& result)>& operation,
                     FinalRefresh refresh = FinalRefresh::WithConfig, Welmo::System::WorkQueue* queue = nullptr) {
    const char* name = counter.name + 2;  // without "Py"
    Hostsvc::PostTask(GetModule().provider, GetTask(taskId), {name, operation, refresh}, queue);
}

}  // namespace PyPexa
