#include "platform/interpreter_bridge/op_id.h"
#include "platform/object_framework/text.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"

namespace PyPexa {

using Ardel::SkipUnsetFormatter;
using Hostsvc::RequestCluster;
using Kor::Host::MaintenanceSpec;
using Kor::Host::ScsiDisk;
using Kor::Pexa::Host::DiskMapping;
using PyCppArdel::OpIdOnStack;
using Welmo::LEVEL_VERBOSE;
using Welmo::Ref;
using Result = Hostsvc::PexaSystemProvider::Result;

namespace {

constexpr const char* kMappingsLogFormat = "[%1] diskMappings: %2\nspec: %3\ntimeout: %4, task: %5";

}  // namespace

PyObject* PyAddDisks(PyObject* arguments) {
    static CallCounter counter{"PyAddDisks"};
    const Module& module = GetModule();
    if (!module.diskTasks) {
        PyErr_SetString(PyExc_RuntimeError, "Only the management daemon can add disks");
        return nullptr;
    }
    const auto [disks, taskId] = Read<Items<ScsiDisk>, std::string>(arguments);
    return RunCounted(counter, [&] {
        module.logger->Log(LEVEL_VERBOSE, "[%1] disks: %2\ntask: %3", counter.name, SkipUnsetFormatter(disks.Get()),
                           taskId);
        const auto add = [disks](Kor::Task* task, Result& result) {
            GetModule().provider->AddDisks(disks.Get(), task, result);
        };
        PostTask(counter, taskId, add, FinalRefresh::WithConfig, module.diskTasks.Get());
    });
}

PyObject* PyInitializeDisks(PyObject* arguments) {
    static CallCounter counter{"PyInitializeDisks"};
    const auto [mappings, taskId] = Read<Items<DiskMapping>, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] diskMappings: %2\ntask: %3", counter.name,
                                SkipUnsetFormatter(mappings.Get()), taskId);
        PostTask(counter, taskId, [mappings](Kor::Task* task, Result& result) {
            GetModule().provider->InitializeDisks(mappings.Get(), {}, task, result);
        });
    });
}

PyObject* PyUnmountDiskMapping(PyObject* arguments) {
    static CallCounter counter{"PyUnmountDiskMapping"};
    const auto [mappings, taskId] = Read<Items<DiskMapping>, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] diskMappings: %2\n task: %3", counter.name,
                                SkipUnsetFormatter(mappings.Get()), taskId);
        PostTask(counter, taskId, [mappings](Kor::Task* task, Result& result) {
            GetModule().provider->UnmountDiskMapping(mappings.Get(), task, result);
        });
    });
}

PyObject* PyRemoveDisk(PyObject* arguments) {
    static CallCounter counter{"PyRemoveDisk"};
    const auto [disks, specification, timeout, taskId] =
        Read<Items<ScsiDisk>, MaintenanceSpec, int, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, "[%1] disks: %2\nspec: %3\ntimeout: %4, task: %5", counter.name,
                                SkipUnsetFormatter(disks.Get()), SkipUnsetFormatter(specification.Get()), timeout,
                                taskId);
        PostTask(counter, taskId, [=, cluster = RequestCluster()](Kor::Task* task, Result& result) {
            GetModule().provider->RemoveDisk(disks.Get(), specification.Get(), cluster, timeout, task, result);
        });
    });
}

PyObject* PyRemoveDiskMapping(PyObject* arguments) {
    static CallCounter counter{"PyRemoveDiskMapping"};
    const OpIdOnStack opId("", MapCallerOpIdToPexaOpId());
    const auto [mappings, specification, timeout, taskId] =
        Read<Items<DiskMapping>, MaintenanceSpec, int, std::string>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, kMappingsLogFormat, counter.name, SkipUnsetFormatter(mappings.Get()),
                                SkipUnsetFormatter(specification.Get()), timeout, taskId);
        PostTask(counter, taskId, [=, cluster = RequestCluster()](Kor::Task* task, Result& result) {
            GetModule().provider->RemoveDiskMapping(mappings.Get(), specification.Get(), cluster, "User", timeout, task,
                                                    result);
        });
    });
}

PyObject* PyUnmountDiskMappingEx(PyObject* arguments) {
    static CallCounter counter{"PyUnmountDiskMappingEx"};
    const OpIdOnStack opId("", MapCallerOpIdToPexaOpId());
    const auto [mappings, specification, timeout, taskId, reason] =
        Read<Items<DiskMapping>, MaintenanceSpec, int, std::string, Optional<std::string>>(arguments);
    return RunCounted(counter, [&] {
        GetModule().logger->Log(LEVEL_VERBOSE, kMappingsLogFormat, counter.name, SkipUnsetFormatter(mappings.Get()),
                                SkipUnsetFormatter(specification.Get()), timeout, taskId);
        PostTask(counter, taskId,
                 [=, cluster = RequestCluster(), reason = reason.value_or("User")](Kor::Task* task, Result& result) {
                     GetModule().provider->UnmountDiskMappingEx(mappings.Get(), specification.Get(), cluster, timeout,
                                                                reason, task, result);
                 });
    });
}

}  // namespace PyPexa
