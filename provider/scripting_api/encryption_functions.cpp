#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/task_work.h"

namespace PyPexa {

PyObject* PyConvertObjectsForEncryption(PyObject* arguments) {
    static CallCounter counter{"PyConvertObjectsForEncryption"};
    const auto [timeout, taskId] = Read<int, std::string>(arguments);
    return Work(counter, [&, timeout = timeout, &id = taskId] {
        GetModule().provider->ConvertObjectsForEncryption(timeout, GetTask(id).Get());
    });
}

}  // namespace PyPexa
