#include "provider/scripting_api/dispatcher.h"

#include <algorithm>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"

namespace PyPexa {

namespace {

using Body = PyObject* (*)(PyObject* arguments);

/// Calls the body of a function, under the operation id of the request that the script is handling. If the body throws
/// an exception, or the module accepts no more calls, sets the Python error and returns null.
PyObject* InvokePyApi(const char* name, Body body, PyObject* arguments) {
    return PyCppArdel::Guarded([&] {
        const PyCppArdel::OpIdOnStack opId("", PyCppArdel_GetRequestContext("operationID"));
        const ActiveCall call(name);
        return body(arguments);
    });
}

/// A string that can be used as a template argument.
template <std::size_t N>
struct Name {
    char text[N];
    constexpr Name(const char (&name)[N]) { std::copy_n(name, N, text); }  // NOLINT(google-explicit-constructor)
};

template <Name name, Body body>
constexpr PyMethodDef Function(int flags, const char* description) {
    return {name.text, [](PyObject*, PyObject* arguments) { return InvokePyApi(name.text, body, arguments); }, flags,
            description};
}

}  // namespace

PyMethodDef* GetFunctionTable() {
    static PyMethodDef functions[] = {
        Function<"QueryHostStatus", PyQueryHostStatus>(METH_NOARGS, "Query host's status"),
        Function<"RemoveDisk", PyRemoveDisk>(METH_VARARGS, "Remove disks from host"),
        Function<"QueryDisksForPexa", PyQueryDisksForPexa>(METH_VARARGS, "Query PEXA disks"),
        Function<"AddDisks", PyAddDisks>(METH_VARARGS, "Add disks to host"),
        Function<"PexaAsyncTaskCancelledCB", PyPexaAsyncTaskCancelledCB>(METH_VARARGS,
                                                                         "Callback entry for task cancelling"),
        Function<"EnterMaintenanceMode", PyEnterMaintenanceMode>(METH_VARARGS, "PEXA EnterMaintenanceMode work"),
        Function<"ExitMaintenanceMode", PyExitMaintenanceMode>(METH_VARARGS, "PEXA ExitMaintenanceMode work"),
        Function<"RefreshPexaSystem", PyRefreshPexaSystem>(METH_NOARGS, "Refresh cached PEXA config"),
        Function<"GetPexaRuntimeInfo", PyGetPexaRuntimeInfo>(METH_NOARGS, "Get PEXA system runtime info"),
        Function<"Update", PyUpdate>(METH_VARARGS, "Update PEXA config"),
        Function<"GetConfig", PyGetConfig>(METH_NOARGS, "Get PEXA system config property"),
        Function<"GetResyncIops", PyGetResyncIops>(METH_NOARGS, "Get PEXA system current resync IOPS value"),
        Function<"GetConfigGeneration", PyGetConfigGeneration>(METH_VARARGS,
                                                               "Get PEXA system current config generation value"),
        Function<"UpdateConfigGeneration", PyUpdateConfigGeneration>(METH_VARARGS,
                                                                     "Update PEXA system config generation"),
        Function<"StartCleanupStaleQuilmEntries", PyStartCleanupStaleQuilmEntries>(METH_VARARGS,
                                                                                   "Trigger stale quilm entry cleanup"),
        Function<"GetPexaMaxClusterSize", PyGetPexaMaxClusterSize>(METH_NOARGS, "Get PEXA max cluster size"),
        Function<"InitializeDisks", PyInitializeDisks>(METH_VARARGS, "Initialize the given disks for PEXA on host"),
        Function<"RemoveDiskMapping", PyRemoveDiskMapping>(METH_VARARGS, "Remove disk mappings from host"),
        Function<"UnmountDiskMapping", PyUnmountDiskMapping>(METH_VARARGS, "Unmount disk mappings from host"),
        Function<"UnmountDiskMappingEx", PyUnmountDiskMappingEx>(
            METH_VARARGS, "Unmount disk mappings with data protection from host"),
        Function<"EvacuateNode", PyEvacuateNode>(METH_VARARGS, "Evacuate host from PEXA cluster"),
        Function<"RecommissionNode", PyRecommissionNode>(METH_VARARGS, "Recommission host to PEXA cluster"),
        Function<"QueryWhatIfDecommission", PyQueryWhatIfDecommission>(METH_VARARGS,
                                                                       "Query Pexa What-If decommission result."),
        Function<"SetObjStatusCallback", PySetObjStatusCallback>(METH_VARARGS,
                                                                 "Register object status changed callback."),
        Function<"QuerySyncingPexaObjectsSummary", PyQuerySyncingPexaObjectsSummary>(
            METH_VARARGS, "Query syncing Pexa objects summary."),
        Function<"QueryPexaBlncStats", PyQueryPexaBlncStats>(METH_VARARGS, "Query Pexa BLNC stats."),
        Function<"AddCapacityFlashTagForDisk", PyAddCapacityFlashTagForDisk>(METH_VARARGS,
                                                                             "Tag specified disk as capacityFlash."),
        Function<"RemoveCapacityFlashTagForDisk", PyRemoveCapacityFlashTagForDisk>(
            METH_VARARGS, "Remove capacityFlash tag from specified disk."),
        Function<"SetPexaObjectPolicy", PySetPexaObjectPolicy>(METH_VARARGS, "Set policy to specified Pexa object."),
        Function<"SetPreferredFaultDomain", PySetPreferredFaultDomain>(METH_VARARGS, "Set preferred fault domain."),
        Function<"GetPreferredFaultDomain", PyGetPreferredFaultDomain>(METH_VARARGS, "Get preferred fault domain."),
        Function<"JoinCluster", PyJoinCluster>(METH_VARARGS, "Join cluster."),
        Function<"LeaveCluster", PyLeaveCluster>(METH_VARARGS, "Leave cluster."),
        Function<"GetPexaDatastoreCapacity", PyGetPexaDatastoreCapacity>(METH_VARARGS, "Get Pexa datastore capacity."),
        Function<"LoadTIVFSConfig", PyLoadTIVFSConfig>(METH_VARARGS, "Get TIVFS enabling status."),
        Function<"SaveTIVFSConfig", PySaveTIVFSConfig>(METH_VARARGS, "Save TIVFS enabling status."),
        Function<"GetPexaMetricsConfig", PyGetPexaMetricsConfig>(METH_VARARGS,
                                                                 "Get in-use Pexa metrics configurations."),
        Function<"QueryClusterRuntimeInfo", PyQueryClusterRuntimeInfo>(METH_VARARGS, "Query Pexa cluster information."),
        Function<"QueryHostStatusEx", PyQueryHostStatusEx>(METH_VARARGS, "Query host's current Pexa runtime status."),
        Function<"WipeDisk", PyWipeDisk>(METH_VARARGS, "Secure wipe disk."),
        Function<"QueryWipeDiskStatus", PyQueryWipeDiskStatus>(METH_VARARGS,
                                                               "Query disk level information for securely wipe disk."),
        Function<"AbortWipeDisk", PyAbortWipeDisk>(METH_VARARGS, "Abort outstanding wipe disk request."),
        Function<"QueueThrottledNotify", PyQueueThrottledNotify>(METH_VARARGS, "Queue throttled notify item."),
        Function<"SetPhonehomeCallback", PySetPhonehomeCallback>(METH_VARARGS, "Set callback functin for phonehome."),
        Function<"GenerateClusterKeys", PyGenerateClusterKeys>(METH_VARARGS, "Generate cluster-level KEK and DEK."),
        Function<"ConvertObjectsForEncryption", PyConvertObjectsForEncryption>(METH_VARARGS,
                                                                               "Convert objects for encryption."),
        Function<"AddStoragePoolDisk", PyAddStoragePoolDisk>(METH_VARARGS, "Add storage pool disks."),
        Function<"DeleteStoragePoolDisk", PyDeleteStoragePoolDisk>(METH_VARARGS, "Delete storage pool disks."),
        Function<"CreateDedupStore", PyCreateDedupStore>(METH_VARARGS, "Create Pexa KRENN Dedup store"),
        {nullptr, nullptr, 0, nullptr}};
    return functions;
}

}  // namespace PyPexa
