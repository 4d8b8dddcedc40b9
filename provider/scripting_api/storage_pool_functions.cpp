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

/// False, with the interpreter's error, outside the daemon.
bool IsInDaemon(const char* error) {
    if (GetModule().diskTasks) return true;
    PyErr_SetString(PyExc_RuntimeError, error);
    return false;
}

/// A question about the disks that the caller names.
template <class ClientRequest>
PyObject* Ask(CallCounter& counter, PyObject* arguments, const ClientRequest& question) {
    const auto [names] = Read<Needed<Names>>(arguments);
    Ref<Ardel::Any> answer;
    {
        const CountedCall call(counter);
        answer = question(*names);
    }
    return PyObject_FromArdelAny(answer.Get());
}

}  // namespace

PyObject* PyAddStoragePoolDisk(PyObject* arguments) {
    static CallCounter counter{"PyAddStoragePoolDisk"};
    if (!IsInDaemon("Only the management daemon can add disks")) return nullptr;
    const auto [taskId, specification] = Read<std::string, Needed<AddStoragePoolDiskSpec>>(arguments);
    return Work(counter, [&, &id = taskId, &spec = specification] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] spec: %2\ntask: %3", counter.name, SkipUnsetFormatter(spec.Get()),
                                id);
        // It takes no turn among the disk tasks: new disks may have to be erased for hours.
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
    const auto [taskId, specification, timeout] = Read<std::string, Needed<DeleteStoragePoolDiskSpec>, int>(arguments);
    return Work(counter, [&, &id = taskId, &spec = specification, &seconds = timeout] {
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
    const auto [names, taskId] = Read<Needed<Names>, std::string>(arguments);
    return Work(counter,
                [&, &disks = names, &id = taskId] { GetModule().provider->IssueWipeDisk(*disks, GetTask(id).Get()); });
}

PyObject* PyQueryWipeDiskStatus(PyObject* arguments) {
    static CallCounter counter{"PyQueryWipeDiskStatus"};
    return Ask(counter, arguments,
               [](const Names& names) -> Ref<Ardel::Any> { return GetModule().provider->QueryWipeDiskStatus(names); });
}

PyObject* PyAbortWipeDisk(PyObject* arguments) {
    static CallCounter counter{"PyAbortWipeDisk"};
    return Ask(counter, arguments,
               [](const Names& names) -> Ref<Ardel::Any> { return GetModule().provider->AbortWipeDisk(names); });
}

}  // namespace PyPexa
