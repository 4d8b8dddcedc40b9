#pragma once

#include "platform/runtime/log.h"
#include "provider/encryption/conversion_entries.h"

namespace Hostsvc {

/// Whether the directory agrees that all objects of the cluster lie under this key. The first that doesn't is logged,
/// and so is a failure, which counts as no. File services' own objects, and those that are gone or going, don't count.
/// Waits up to 5 s for each object whose owner isn't healthy.
bool AreObjectsEncCompliant(const std::string& clusterUuid, const DataKeyId& key, const Welmo::Service::Logger& logger);

/// Why an object of the host's first cluster may still lie under another data key than the present one: empty when none
/// does. Those that are being deleted don't count. Answers also for objects whose owner has just died, and for a
/// directory that can't tell.
std::string FindNeedForOldKey(const DataKeyId& present, const std::string& oldDekId);

}  // namespace Hostsvc
