#pragma once

#include "provider/vm_metadata/metadata.h"

namespace Pexa::PyQuilmUtil {

// The timeout, in milliseconds, is the object library's for each call. A machine whose object fails to change has that
// as its result.

/// Writes or removes the texts of these machines, one after the other. Throws the fault of the first one that can't be
/// changed at all, and goes on with none after it: InvalidArgument and InvalidDatastore for what names no machine on a
/// storage datastore, NotFound for a deleted one, CannotAccessFile, and SystemError when the object library refuses.
/// `results` then has those before it. Without inputs it stays as it was.
void UpdateMetadata(const Welmo::Service::Logger& logger, int timeout, const VmMetadataInputs& inputs,
                    Welmo::Ref<VmMetadataResults>& results);

/// Removes the texts of all machines that can be reached. Throws SystemError when the directory can't be read or the
/// object library refuses; all texts are still there then. `results` stays as it was when there are none.
void ClearMetadata(const Welmo::Service::Logger& logger, int timeout, Welmo::Ref<VmMetadataResults>& results);

}  // namespace Pexa::PyQuilmUtil
