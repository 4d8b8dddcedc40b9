#pragma once

#include "platform/runtime/log.h"
#include "provider/encryption/conversion_entries.h"

namespace Hostsvc {

/// Whether the directory agrees that all objects of the cluster lie under this key. The first that doesn't is logged,
/// and so is a failure, which counts as no. File services' own objects, and those that are gone or going, don't count.
/// Waits up to 5 s for each object whose owner isn't healthy.
bool AreObjectsEncCompliant(const std::string& clusterUuid, const DataKeyId& key, const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
