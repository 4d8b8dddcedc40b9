#pragma once

#include "provider/vm_metadata/metadata.h"

namespace Pexa::PyQuilmUtil {

/// Returns the high-availability metadata of the given virtual machines, in the same order. If a machine's metadata
/// can't be returned, its result contains one of these faults instead:
/// - NotFound if the machine has no metadata
/// - VmMetadataInaccessibleFault if the machine's object is inaccessible, or if nothing was found while the cluster's
///   directory is still loading
/// - InvalidArgument or InvalidDatastore if the id names no virtual machine on one of the product's datastores
/// - SystemError if the metadata is damaged
///
/// Throws SystemError if the directory can't be read.
Welmo::Ref<VmMetadataResults> RetrieveMetadata(const Welmo::Service::Logger& logger,
                                               const Ardel::Array<std::string>& vmIds);

/// Returns the high-availability metadata of all virtual machines whose objects are accessible. If `datastoreUrl` isn't
/// empty, it is the path at which a datastore is mounted, and only machines on this datastore are returned. Throws
/// InvalidArgument if the path doesn't belong to one of the product's datastores, and SystemError if the cluster's
/// directory can't be read.
Welmo::Ref<VmMetadataResults> RetrieveAllMetadata(const Welmo::Service::Logger& logger,
                                                  const std::string& datastoreUrl);

}  // namespace Pexa::PyQuilmUtil
