#pragma once

#include "provider/vm_metadata/metadata.h"

namespace Pexa::PyQuilmUtil {

// Changes the metadata that the high-availability service stores for virtual machines. In both functions, `timeout` is
// the time limit for each call of the object library, in milliseconds. If the library can't change the metadata of a
// single machine, the result for this machine contains a fault.

/// Changes or removes the metadata of virtual machines, one after the other. If `inputs` is empty, leaves `results`
/// unchanged.
///
/// Stops at the first invalid input and throws its fault. At that point, `results` contains the results of the inputs
/// before it. The faults are:
/// - InvalidArgument if the input is incomplete, requests an unknown operation, or contains a null character
/// - InvalidArgument or InvalidDatastore if the input names no virtual machine on one of the product's datastores
/// - NotFound if the machine's object is deleted
/// - CannotAccessFile if the object is inaccessible
/// - SystemError if the object library refuses the whole call
void UpdateMetadata(const Welmo::Service::Logger& logger, int timeout, const VmMetadataInputs& inputs,
                    Welmo::Ref<VmMetadataResults>& results);

/// Removes the metadata of all virtual machines whose objects are accessible. If there are none, leaves `results`
/// unchanged. Throws SystemError if the cluster's directory can't be read or the object library refuses the whole call.
/// In this case, no metadata has been removed.
void ClearMetadata(const Welmo::Service::Logger& logger, int timeout, Welmo::Ref<VmMetadataResults>& results);

}  // namespace Pexa::PyQuilmUtil
