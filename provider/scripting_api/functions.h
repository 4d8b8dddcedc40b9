// The bodies of the module's functions. Each is called with the interpreter lock held and the tuple of its arguments,
// and returns a new reference. What it throws becomes the interpreter's error.
#pragma once

#include <Python.h>

namespace PyPexa {

// Disk groups. These start work that ends the task of the given id, and return None. What they refuse themselves leaves
// the task untouched.
PyObject* PyAddDisks(PyObject* arguments);
PyObject* PyInitializeDisks(PyObject* arguments);
PyObject* PyRemoveDisk(PyObject* arguments);
PyObject* PyRemoveDiskMapping(PyObject* arguments);
PyObject* PyUnmountDiskMapping(PyObject* arguments);
PyObject* PyUnmountDiskMappingEx(PyObject* arguments);

// The whole host out of service and back. The last one only asks what that would do.
PyObject* PyEnterMaintenanceMode(PyObject* arguments);
PyObject* PyExitMaintenanceMode(PyObject* arguments);
PyObject* PyEvacuateNode(PyObject* arguments);
PyObject* PyRecommissionNode(PyObject* arguments);
PyObject* PyQueryWhatIfDecommission(PyObject* arguments);

// Disks.
PyObject* PyQueryDisksForPexa(PyObject* arguments);
PyObject* PyAddCapacityFlashTagForDisk(PyObject* arguments);
PyObject* PyRemoveCapacityFlashTagForDisk(PyObject* arguments);
PyObject* PyCreateDedupStore(PyObject* arguments);
PyObject* PyWipeDisk(PyObject* arguments);
PyObject* PyQueryWipeDiskStatus(PyObject* arguments);
PyObject* PyAbortWipeDisk(PyObject* arguments);
PyObject* PyAddStoragePoolDisk(PyObject* arguments);
PyObject* PyDeleteStoragePoolDisk(PyObject* arguments);

// Encryption of the host's data.
PyObject* PyGenerateClusterKeys(PyObject* arguments);
PyObject* PyConvertObjectsForEncryption(PyObject* arguments);

// The host's state and configuration.
PyObject* PyRefreshPexaSystem(PyObject* arguments);
PyObject* PyUpdate(PyObject* arguments);  // ends the task of the given id
PyObject* PyGetConfig(PyObject* arguments);
PyObject* PyGetConfigGeneration(PyObject* arguments);
PyObject* PyUpdateConfigGeneration(PyObject* arguments);
PyObject* PyGetResyncIops(PyObject* arguments);
PyObject* PyGetPexaMetricsConfig(PyObject* arguments);

// Its place in the storage clusters.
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

// Objects, and tasks that somebody cancelled.
PyObject* PyQuerySyncingPexaObjectsSummary(PyObject* arguments);
PyObject* PyQueryPexaBlncStats(PyObject* arguments);
PyObject* PySetPexaObjectPolicy(PyObject* arguments);
PyObject* PyPexaAsyncTaskCancelledCB(PyObject* arguments);

// Functions of scripts that are called later.
PyObject* PySetObjStatusCallback(PyObject* arguments);
PyObject* PySetPhonehomeCallback(PyObject* arguments);
PyObject* PyQueueThrottledNotify(PyObject* arguments);

}  // namespace PyPexa
