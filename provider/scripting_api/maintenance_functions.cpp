#include "platform/interpreter_bridge/op_id.h"
#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/text.h"
#include "platform/runtime/on_exit.h"
#include "provider/decommission/progress.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/what_if.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"
#include "provider/util/kernel_status.h"

namespace PyPexa {

using Ardel::SkipUnsetFormatter;
using Kor::Host::MaintenanceSpec;
using Kor::Pexa::Host::PexaWhatIfEvacResult;
using Welmo::LEVEL_VERBOSE;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

PyObject* PyEnterMaintenanceMode(PyObject* arguments) {
    static CallCounter counter{"PyEnterMaintenanceMode"};
    const PyCppArdel::OpIdOnStack opId("", MapCallerOpIdToPexaOpId());
    const auto [specification, timeout, taskId] = Read<MaintenanceSpec, int, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] spec: %2\n timeout: %3, task: %4", counter.name,
                                SkipUnsetFormatter(specification.Get()), timeout, taskId);
        PostWork([specification, cluster = Hostsvc::RequestCluster(), task = GetTask(taskId)] {
            RunSelfEndingTask("EnterMaintenanceMode", task.Get(), [&] {
                GetModule().provider->EnterMaintenanceMode(specification.Get(), cluster, task.Get());
            });
        });
    });
}

PyObject* PyExitMaintenanceMode(PyObject* arguments) {
    static CallCounter counter{"PyExitMaintenanceMode"};
    const auto [timeout, taskId] = Read<int, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] timeout: %2 task: %3", counter.name, timeout, taskId);
        PostWork([task = GetTask(taskId)] {
            RunSelfEndingTask("ExitMaintenanceMode", task.Get(),
                              [&] { GetModule().provider->ExitMaintenanceMode(task.Get()); });
        });
    });
}

PyObject* PyEvacuateNode(PyObject* arguments) {
    static CallCounter counter{"PyEvacuateNode"};
    const auto [specification, timeout, taskId] = Read<MaintenanceSpec, int, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] spec: %2\ntimeout: %3, task: %4", counter.name,
                                SkipUnsetFormatter(specification.Get()), timeout, taskId);
        PostTask(counter, taskId, [=, cluster = Hostsvc::RequestCluster()](Kor::Task* task, Ref<Ardel::Any>&) {
            GetModule().provider->EvacuateNode(specification.Get(), cluster, timeout, task);
        });
    });
}

PyObject* PyRecommissionNode(PyObject* arguments) {
    static CallCounter counter{"PyRecommissionNode"};
    const auto [taskId] = Read<std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] task: %2", counter.name, taskId);
        PostTask(counter, taskId,
                 [](Kor::Task* task, Ref<Ardel::Any>&) { GetModule().provider->RecommissionNode(task); });
    });
}

namespace {

void CheckWhatIfIsSupported() {
    if (!PexaUtil::IsPexaFeatureEnabled(PexaUtil::FEATURE_WHAT_IF)) Ardel::ThrowNotImplemented();
    if (PexaUtil::GetNodeType() != KelmCtl::Pexa::WITNESS) return;
    const Ref<Ardel::Fault::NotSupported> fault(new Ardel::Fault::NotSupported);
    fault->faultMessages = new Ardel::DataArray<Ardel::LocalizableMessage>;
    fault->faultMessages->push_back(Hostsvc::MakeDecommissionMessage("whatIfNotSupportedOnWitnessHost").Get());
    fault->Raise();
}

Ref<PexaWhatIfEvacResult> QueryWhatIf(const PEXAUUID& uuid, const std::string& text) {
    CheckWhatIfIsSupported();
    const Welmo::Service::Logger& logger = *GetModule().logger;
    const PexaQuilmUtil::QuilmUtil directory;
    PexaWhatIfResult found{};
    const Welmo::OnExit free([&] { directory.WhatIfDecomDestroy(found); });
    if (const KELM_ReturnStatus status = directory.WhatIfDecom(uuid, found); status != KELM_OK) {
        const std::string message =
            std::string("Error querying PEXA What-If evacuation result: ") + KelmStatusToString(status);
        logger.Log(Welmo::LEVEL_ERROR, "%1", message);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(message);
    }
    logger.Log(LEVEL_VERBOSE,
               "Query what-if decommission result for object '%1', noAction.success=%2, ensureAccess.success=%3, "
               "evacAllData.success=%4",
               text, found.noAction.outcome != 0, found.ensureAccessibility.outcome != 0,
               found.evacuateAllData.outcome != 0);
    const Ref<PexaWhatIfEvacResult> result(new PexaWhatIfEvacResult);
    result->noAction = Hostsvc::BuildWhatIfEvacDetail(found.noAction);
    result->ensureAccess = Hostsvc::BuildWhatIfEvacDetail(found.ensureAccessibility);
    result->evacAllData = Hostsvc::BuildWhatIfEvacDetail(found.evacuateAllData);
    return result;
}

}  // namespace

PyObject* PyQueryWhatIfDecommission(PyObject* arguments) {
    const auto [text] = Read<std::string>(arguments);
    PEXAUUID uuid;
    if (!ScanPexaUuid(text, uuid)) {
        PyErr_SetString(PyExc_RuntimeError, "Invalid Pexa object UUID!");
        return nullptr;
    }
    Ref<PexaWhatIfEvacResult> result;
    {
        const PyCppArdel::InterpreterUnlock unlock;
        result = QueryWhatIf(uuid, text);
    }
    return PyObject_FromArdelAny(result.Get());
}

}  // namespace PyPexa
