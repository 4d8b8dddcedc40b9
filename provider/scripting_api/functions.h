// The C++ functions behind the module's Python functions. Each is called with the interpreter lock held. `arguments` is
// a tuple. The result is a new reference to a Python object. If a function throws an exception, the script gets it as a
// Python exception.
#pragma once

#include <Python.h>

namespace PyPexa {

// Functions for disk groups. Each starts an operation and returns None. The operation ends the task whose id the script
// passes. If the function itself raises an error, the task may still be running, and the script must end it.
PyObject* PyAddDisks(PyObject* arguments);
PyObject* PyInitializeDisks(PyObject* arguments);
PyObject* PyRemoveDisk(PyObject* arguments);
PyObject* PyRemoveDiskMapping(PyObject* arguments);
PyObject* PyUnmountDiskMapping(PyObject* arguments);
PyObject* PyUnmountDiskMappingEx(PyObject* arguments);

// Functions that put the whole host into maintenance mode, and take it out again. PyQueryWhatIfDecommission() only
// predicts the effects.
PyObject* PyEnterMaintenanceMode(PyObject* arguments);
PyObject* PyExitMaintenanceMode(PyObject* arguments);
PyObject* PyEvacuateNode(PyObject* arguments);
PyObject* PyRecommissionNode(PyObject* arguments);
PyObject* PyQueryWhatIfDecommission(PyObject* arguments);

// Functions for disks.
PyObject* PyQueryDisksForPexa(PyObject* arguments);
PyObject* PyAddCapacityFlashTagForDisk(PyObject* arguments);
PyObject* PyRemoveCapacityFlashTagForDisk(PyObject* arguments);
PyObject* PyCreateDedupStore(PyObject* arguments);
PyObject* PyWipeDisk(PyObject* arguments);
PyObject* PyQueryWipeDiskStatus(PyObject* arguments);
PyObject* PyAbortWipeDisk(PyObject* arguments);
PyObject* PyAddStoragePoolDisk(PyObject* arguments);
PyObject* PyDeleteStoragePoolDisk(PyObject* arguments);

// Functions for the encryption of the host's data.
PyObject* PyGenerateClusterKeys(PyObject* arguments);
PyObject* PyConvertObjectsForEncryption(PyObject* arguments);

// Functions for the host's state and configuration.
PyObject* PyRefreshPexaSystem(PyObject* arguments);
PyObject* PyUpdate(PyObject* arguments);  // ends the task whose id the script passes
PyObject* PyGetConfig(PyObject* arguments);
PyObject* PyGetConfigGeneration(PyObject* arguments);
PyObject* PyUpdateConfigGeneration(PyObject* arguments);
PyObject* PyGetResyncIops(PyObject* arguments);
PyObject* PyGetPexaMetricsConfig(PyObject* arguments);

// Functions for the host's membership in storage clusters.
PyObject* PyQueryHostStatus(PyObject* arguments);
PyObject* PyQueryHostStatusEx(PyObject* arguments);
PyObject* PyGetPexaRuntimeInfo(PyObject* arguments);
PyObject* PyQueryClusterRuntimeInfo(PyObject* arguments);
PyObject* PyStartCleanupStaleQuilmEntries(PyObject* arguments);
PyObject* PyJoinCluster(PyObject* arguments);
PyObject* PyLeaveCluster(PyObject* arguments);
PyObject* PySetPreferredFaultDomain(PyObject* arguments);
PyObject* PyGetPreferredFaultDomain(PyObject* arguments);
PyObject* PyLoadTIVFSConfig(PyObject* arguments);
PyObject* PySaveTIVFSConfig(PyObject* arguments);
PyObject* PyGetPexaDatastoreCapacity(PyObject* arguments);
PyObject* PyGetPexaMaxClusterSize(PyObject* arguments);

// Functions for storage objects. PyPexaAsyncTaskCancelledCB() handles tasks that a client has canceled.
PyObject* PyQuerySyncingPexaObjectsSummary(PyObject* arguments);
PyObject* PyQueryPexaBlncStats(PyObject* arguments);
PyObject* PySetPexaObjectPolicy(PyObject* arguments);
PyObject* PyPexaAsyncTaskCancelledCB(PyObject* arguments);

// Functions that receive a Python callback, which is called later.
PyObject* PySetObjStatusCallback(PyObject* arguments);
PyObject* PySetPhonehomeCallback(PyObject* arguments);
PyObject* PyQueueThrottledNotify(PyObject* arguments);

}  // namespace PyPexa
