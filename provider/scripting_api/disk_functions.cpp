#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"

namespace PyPexa {

using Hostsvc::PexaSystemProvider;
using Welmo::LEVEL_VERBOSE;
using Welmo::Ref;

namespace {

PyObject* ChangeTag(CallCounter& counter, void (PexaSystemProvider::*change)(const std::string& name),
                    PyObject* arguments) {
    const auto [name] = Read<std::string>(arguments);
    return RunCounted(counter, [&] { (*GetModule().provider.*change)(name); });
}

}  // namespace

PyObject* PyQueryDisksForPexa(PyObject* arguments) {
    static CallCounter counter{"PyQueryDisksForPexa"};
    const auto [names] = Read<Ardel::Array<std::string>>(arguments);
    Ref<Pexasvc::DiskResults> results;
    {
        const CountedCall call(counter);
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] diskNames: %2", counter.name,
                                Ardel::SkipUnsetFormatter(names.Get()));
        GetModule().provider->QueryDisksForPexa(names.Get(), results);
    }
    return PyObject_FromArdelAny(results.Get());
}

PyObject* PyAddCapacityFlashTagForDisk(PyObject* arguments) {
    static CallCounter counter{"PyAddCapacityFlashTagForDisk"};
    return ChangeTag(counter, &PexaSystemProvider::AddCapacityFlashTagForDisk, arguments);
}

PyObject* PyRemoveCapacityFlashTagForDisk(PyObject* arguments) {
    static CallCounter counter{"PyRemoveCapacityFlashTagForDisk"};
    return ChangeTag(counter, &PexaSystemProvider::RemoveCapacityFlashTagForDisk, arguments);
}

PyObject* PyCreateDedupStore(PyObject* arguments) {
    const auto [uuid, taskId] = Read<std::string, std::string>(arguments);
    {
        const PyCppArdel::InterpreterUnlock unlock;
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] task: %2", "PyCreateDedupStore", taskId);
        if (!KelmCtl::Pexa::PexaUtil::IsValidUuid(uuid)) Ardel::ThrowInvalidArgument("dedupStoreUuid");
        PostWork([uuid, task = GetTask(taskId)] {
            RunSelfEndingTask("CreateDedupStore", task.Get(),
                              [&] { GetModule().provider->CreateDedupStore(uuid, task.Get()); });
        });
    }
    Py_RETURN_NONE;
}

}  // namespace PyPexa
