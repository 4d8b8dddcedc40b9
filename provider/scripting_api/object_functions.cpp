#include <string>

#include "platform/directory/pexa_uuid.h"
#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/objects/object_policy.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"

namespace PyPexa {

using Kor::Cluster::PexaSyncingObjectFilter;
using Kor::Pexa::Host::PexaSyncingObjectQueryResult;
using Pexa::PyPexaMOProviderUtil::GetTaskCancelCallback;
using Welmo::Ref;

namespace {

void SetPolicy(const std::string& uuid, const std::string& policy) {
    if (PEXAUUID object; !PexaUuidFromText(uuid, object)) Ardel::ThrowInvalidArgument("objectUuid");
    std::string reason;
    if (Hostsvc::SetObjectPolicy(uuid, policy, reason)) return;
    GetModule().logger->Log(Welmo::LEVEL_ERROR, "[%1] Failed to update policy for object %2: %3",
                            "PySetPexaObjectPolicy", uuid, reason);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

}  // namespace

PyObject* PyQuerySyncingPexaObjectsSummary(PyObject* arguments) {
    // Scripts may pass further arguments after the filter. They have no effect.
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

PyObject* PyQueryPexaBlncStats(PyObject* arguments) {
    static CallCounter counter{"PyQueryPexaBlncStats"};
    PyObject* lists[3];
    int splitPosition = -1;
    if (PyArg_ParseTuple(arguments, "OOO|i", &lists[0], &lists[1], &lists[2], &splitPosition) == 0) return nullptr;
    const auto members = Argument<Required<Ardel::Array<std::string>>>::Convert(lists[0]);
    const auto vms = Argument<Items<Ardel::KeyAnyValue>>::Convert(lists[1]);
    const auto sizes = Argument<Items<Ardel::KeyAnyValue>>::Convert(lists[2]);
    Ref<Kor::Pexa::Host::BlncStats> result;
    {
        const CountedCall call(counter);
        result = GetModule().provider->QueryPexaBlncStats(*members, *vms, *sizes, splitPosition);
    }
    return PyObject_FromArdelAny(result.Get());
}

PyObject* PySetPexaObjectPolicy(PyObject* arguments) {
    const auto [uuid, policy] = Read<std::string, std::string>(arguments);
    {
        const PyCppArdel::InterpreterUnlock unlock;
        SetPolicy(uuid, policy);
    }
    Py_RETURN_NONE;
}

PyObject* PyPexaAsyncTaskCancelledCB(PyObject* arguments) {
    static CallCounter counter{"PyPexaAsyncTaskCancelledCB"};
    const auto [taskId] = Read<std::string>(arguments);
    return RunCounted(counter, [&, &id = taskId] {
        GetModule().logger->Log(Welmo::LEVEL_VERBOSE, "[%1] taskMOId: %2", counter.name, id);
        const auto cancel = GetTaskCancelCallback(id);
        if (!cancel) return;
        const Ref<Kor::Task> task = GetTask(id);
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        cancel(task.Get(), info ? info->name : "");
    });
}

}  // namespace PyPexa
