#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/task_work.h"

namespace PyPexa {

using Hostsvc::PexaSystemProvider;
using Welmo::LEVEL_VERBOSE;
using Welmo::Ref;

namespace {

PyObject* ChangeTag(CallCounter& counter, void (PexaSystemProvider::*change)(const std::string& name),
                    PyObject* arguments) {
    const char* name = nullptr;
    if (PyArg_ParseTuple(arguments, "s", &name) == 0) return nullptr;
    {
        const CountedCall call(counter);
        (*GetModule().provider.*change)(name);
    }
    Py_RETURN_NONE;
}

}  // namespace

PyObject* PyQueryDisksForPexa(PyObject* arguments) {
    static CallCounter counter{"PyQueryDisksForPexa"};
    PyObject* namesObject = nullptr;
    if (PyArg_ParseTuple(arguments, "O", &namesObject) == 0) return nullptr;
    Ref<Pexasvc::DiskResults> results;
    {
        const CountedCall call(counter);
        const Ref<Ardel::Array<std::string>> names = PyObjectAsStringArray(namesObject);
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
    const char* uuidText = nullptr;
    const char* taskId = nullptr;
    if (PyArg_ParseTuple(arguments, "ss", &uuidText, &taskId) == 0) return nullptr;
    {
        const PyCppArdel::InterpreterUnlock unlock;
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] task: %2", "PyCreateDedupStore", taskId);
        const std::string uuid = uuidText;
        if (!KelmCtl::Pexa::PexaUtil::IsValidUuid(uuid)) Ardel::ThrowInvalidArgument("dedupStoreUuid");
        PostWork([uuid, task = GetTask(taskId)] {
            RunSelfEndingTask("CreateDedupStore", task.Get(),
                              [&] { GetModule().provider->CreateDedupStore(uuid, task.Get()); });
        });
    }
    Py_RETURN_NONE;
}

}  // namespace PyPexa
