#include "platform/object_framework/text.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"

namespace PyPexa {

using Ardel::SkipUnsetFormatter;
using Kor::Pexa::Host::AddStoragePoolDiskSpec;
using Kor::Pexa::Host::DeleteStoragePoolDiskSpec;
using Welmo::LEVEL_VERBOSE;
using Welmo::Ref;
using Names = Ardel::Array<std::string>;
using Result = Hostsvc::PexaSystemProvider::Result;

namespace {

/// Returns true in the management daemon. In any other process, sets `error` as the Python error and returns false.
bool IsInDaemon(const char* error) {
    if (GetModule().diskTasks) return true;
    PyErr_SetString(PyExc_RuntimeError, error);
    return false;
}

/// Runs a query for the disks that the script names, and returns its result.
template <class Query>
PyObject* RunQuery(CallCounter& counter, PyObject* arguments, const Query& query) {
    const auto [names] = Read<Required<Names>>(arguments);
    Ref<Ardel::Any> result;
    {
        const CountedCall call(counter);
        result = query(*names);
    }
    return PyObject_FromArdelAny(result.Get());
}

}  // namespace

PyObject* PyAddStoragePoolDisk(PyObject* arguments) {
    static CallCounter counter{"PyAddStoragePoolDisk"};
    if (!IsInDaemon("Only the management daemon can add disks")) return nullptr;
    const auto [taskId, specification] = Read<std::string, Required<AddStoragePoolDiskSpec>>(arguments);
    return RunCounted(counter, [&, &id = taskId, &spec = specification] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] spec: %2\ntask: %3", counter.name, SkipUnsetFormatter(spec.Get()),
                                id);
        // Don't use the queue for disk tasks. This task may have to erase the new disks, and would block the queue for
        // hours.
        PostTask(
            counter, id,
            [spec](Kor::Task* task, Result& result) {
                GetModule().provider->AddStoragePoolDisk(spec.Get(), task, result);
            },
            FinalRefresh::None);
    });
}

PyObject* PyDeleteStoragePoolDisk(PyObject* arguments) {
    static CallCounter counter{"PyDeleteStoragePoolDisk"};
    if (!IsInDaemon("Only the management daemon can delete disks")) return nullptr;
    const auto [taskId, specification, timeout] =
        Read<std::string, Required<DeleteStoragePoolDiskSpec>, int>(arguments);
    return RunCounted(counter, [&, &id = taskId, &spec = specification, &seconds = timeout] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] spec: %2\ntask: %3\ntimeout: %4", counter.name,
                                SkipUnsetFormatter(spec.Get()), id, seconds);
        PostTask(
            counter, id,
            [spec, seconds, cluster = Hostsvc::RequestCluster()](Kor::Task* task, Result& result) {
                GetModule().provider->DeleteStoragePoolDisk(spec.Get(), cluster, seconds, task, result);
            },
            FinalRefresh::WithoutConfig, GetModule().diskTasks.Get());
    });
}

PyObject* PyWipeDisk(PyObject* arguments) {
    static CallCounter counter{"PyWipeDisk"};
    if (!IsInDaemon("Only the management daemon can wipe disks")) return nullptr;
    const auto [names, taskId] = Read<Required<Names>, std::string>(arguments);
    return RunCounted(
        counter, [&, &disks = names, &id = taskId] { GetModule().provider->IssueWipeDisk(*disks, GetTask(id).Get()); });
}

PyObject* PyQueryWipeDiskStatus(PyObject* arguments) {
    static CallCounter counter{"PyQueryWipeDiskStatus"};
    return RunQuery(counter, arguments, [](const Names& names) -> Ref<Ardel::Any> {
        return GetModule().provider->QueryWipeDiskStatus(names);
    });
}

PyObject* PyAbortWipeDisk(PyObject* arguments) {
    static CallCounter counter{"PyAbortWipeDisk"};
    return RunQuery(counter, arguments,
                    [](const Names& names) -> Ref<Ardel::Any> { return GetModule().provider->AbortWipeDisk(names); });
}

}  // namespace PyPexa
