#pragma once

#include "provider/vm_metadata/metadata.h"

namespace Pexa::PyQuilmUtil {

/// A result for each machine, in this order: its text, or a fault of its own, which is NotFound for one without a text,
/// VmMetadataInaccessibleFault while its object can't be reached or the directory isn't ready, and InvalidArgument or
/// InvalidDatastore for what names no machine on a storage datastore. Throws SystemError when the directory can't be
/// read.
Welmo::Ref<VmMetadataResults> RetrieveMetadata(const Welmo::Service::Logger& logger,
                                               const Ardel::Array<std::string>& vmIds);

/// The texts of all machines that can be reached; with the path under which a datastore is mounted, of those on it.
/// Throws InvalidArgument when the path is that of no storage datastore, SystemError when the directory can't be read.
Welmo::Ref<VmMetadataResults> RetrieveAllMetadata(const Welmo::Service::Logger& logger,
                                                  const std::string& datastoreUrl);

}  // namespace Pexa::PyQuilmUtil
