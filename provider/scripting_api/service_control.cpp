#include "provider/scripting_api/service_control.h"

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/runtime/log.h"

namespace Pexa::PyPexaMOProviderUtil {

using HostCtl::Pexa::ServiceControlAction;
using PyCppArdel::PyErrFormatter;
using PyCppArdel::PyRef;

namespace {

void CallServiceFunction(const char* name) {
    const Welmo::Service::Logger& logger = *Welmo::Service::Logger::sDefaultLogger;
    const Ardel::Activation* activation = Ardel::GetCurrentActivation();
    const PyCppArdel::PyCppThread::ScopedRequest request(activation != nullptr ? activation->GetRequestContext()
                                                                               : nullptr);
    const PyRef moduleName(Py_BuildValue("s", "PexaSystemExImpl"));
    const PyRef module(PyImport_GetModule(moduleName.Get()));
    if (!module) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to find PexaSystemExImpl for service callbacks");
        return;
    }
    const PyRef function(PyObject_GetAttrString(module.Get(), name));
    if (!function) {
        logger.Log(Welmo::LEVEL_ERROR, "Failed to get %1 function object: %2", name, PyErrFormatter(false, true));
        return;
    }
    const PyRef result = PyCppArdel::CallFunction(function.Get());
    if (!result) logger.Log(Welmo::LEVEL_ERROR, "Failed to invoke %1 function: %2", name, PyErrFormatter(false, true));
}

}  // namespace

void ServiceControlCallback(ServiceControlAction action) {
    const Welmo::Service::Logger& logger = *Welmo::Service::Logger::sDefaultLogger;
    const char* name = action == ServiceControlAction::Start  ? "StartPexamgmtdInternalServices"
                       : action == ServiceControlAction::Stop ? "StopPexamgmtdInternalServices"
                                                              : nullptr;
    if (name == nullptr) {
        logger.Log(Welmo::LEVEL_WARNING, "Unknown service control action");
        return;
    }
    try {
        CallServiceFunction(name);
    } catch (const Welmo::Exception& e) {  // the interpreter is shutting down
        logger.Log(Welmo::LEVEL_ERROR, "Failed to invoke %1 function: %2", name, e);
    }
}

}  // namespace Pexa::PyPexaMOProviderUtil
