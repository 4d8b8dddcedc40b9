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

// Disks.
PyObject* PyQueryDisksForPexa(PyObject* arguments);
PyObject* PyAddCapacityFlashTagForDisk(PyObject* arguments);
PyObject* PyRemoveCapacityFlashTagForDisk(PyObject* arguments);
PyObject* PyCreateDedupStore(PyObject* arguments);

// The host's state.
PyObject* PyRefreshPexaSystem(PyObject* arguments);

// Functions of scripts that are called later.
PyObject* PySetObjStatusCallback(PyObject* arguments);
PyObject* PySetPhonehomeCallback(PyObject* arguments);
PyObject* PyQueueThrottledNotify(PyObject* arguments);

}  // namespace PyPexa
