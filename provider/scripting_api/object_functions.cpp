#include "platform/kernel_control/switches.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/task_work.h"

namespace PyPexa {

using Kor::Cluster::PexaSyncingObjectFilter;
using Kor::Pexa::Host::PexaSyncingObjectQueryResult;
using Pexa::PyPexaMOProviderUtil::GetTaskCancelCallback;
using Welmo::Ref;

PyObject* PyQuerySyncingPexaObjectsSummary(PyObject* arguments) {
    // What follows the filter is taken and not used.
    PyObject* given = Py_None;
    PyObject* unused[4];
    const char* format = KelmCtl::Pexa::PexaUtil::IsPexa2GlobalDedupVornelEnabled() ? "|OOOOO" : "|OOOO";
    if (PyArg_ParseTuple(arguments, format, &given, &unused[0], &unused[1], &unused[2], &unused[3]) == 0) {
        return nullptr;
    }
    const Ref<PexaSyncingObjectFilter> filter = PyCppArdel::As<PexaSyncingObjectFilter>(given);
    Ref<PexaSyncingObjectQueryResult> result;
    {
        const PyCppArdel::InterpreterUnlock unlock;
        result = GetModule().provider->QuerySyncingPexaObjectsSummary(filter.Get());
    }
    return PyObject_FromArdelAny(result.Get());
}

PyObject* PyPexaAsyncTaskCancelledCB(PyObject* arguments) {
    static CallCounter counter{"PyPexaAsyncTaskCancelledCB"};
    const auto [taskId] = Read<std::string>(arguments);
    return Work(counter, [&, &id = taskId] {
        GetModule().logger->Log(Welmo::LEVEL_VERBOSE, "[%1] taskMOId: %2", counter.name, id);
        const auto cancel = GetTaskCancelCallback(id);
        if (!cancel) return;
        const Ref<Kor::Task> task = GetTask(id);
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        cancel(task.Get(), info->name);
    });
}

}  // namespace PyPexa
