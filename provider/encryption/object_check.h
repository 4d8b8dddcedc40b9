#pragma once

#include "platform/runtime/log.h"
#include "provider/encryption/conversion_entries.h"

namespace Hostsvc {

/// Returns true if the cluster's directory shows that all objects are encrypted with this data key, or that all are
/// unencrypted if the key's id is empty. Otherwise logs the first object that differs. Also returns false if the
/// directory can't be read, or if an object is inaccessible. Ignores inaccessible objects that are internal to the file
/// service, deleted or being deleted. Waits up to 5 s for each object whose owner isn't healthy.
bool AreObjectsEncCompliant(const std::string& clusterUuid, const DataKeyId& key, const Welmo::Service::Logger& logger);

/// Checks whether any object in the host's first cluster may still need the data key `oldDekId`, because it isn't
/// encrypted with the `present` key. Returns a message that names the object, or an empty string if there is none.
/// Ignores objects that are being deleted, but not those whose owner has just died. Also returns a message if the
/// directory can't be read.
std::string FindNeedForOldKey(const DataKeyId& present, const std::string& oldDekId);

}  // namespace Hostsvc
