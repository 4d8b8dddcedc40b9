#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"

namespace PyPexa {

// These functions log neither their arguments nor their results, because those may contain keys.

PyObject* PyGenerateClusterKeys(PyObject* arguments) {
    static CallCounter counter{"PyGenerateClusterKeys"};
    const auto [information, operation] = Read<Required<Kor::Pexa::Host::EncryptionInfo>, std::string>(arguments);
    Welmo::Ref<Kor::Pexa::Host::ClusterKeys> keys;
    {
        const CountedCall call(counter);
        keys = GetModule().provider->GenerateClusterKeys(*information, operation);
    }
    return PyObject_FromArdelAny(keys.Get());
}

PyObject* PyConvertObjectsForEncryption(PyObject* arguments) {
    static CallCounter counter{"PyConvertObjectsForEncryption"};
    const auto [timeout, taskId] = Read<int, std::string>(arguments);
    return RunCounted(counter, [&, timeout = timeout, &id = taskId] {
        GetModule().provider->ConvertObjectsForEncryption(timeout, GetTask(id).Get());
    });
}

}  // namespace PyPexa
