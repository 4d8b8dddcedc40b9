// Functions that return whether a feature switch of the kernel is on, and properties of clusters.
#pragma once

#include "platform/directory/pexa_uuid.h"

namespace KelmCtl::Pexa::PexaUtil {

// Declares a function for each feature switch. All of them throw PexaCtlException on failure.
#define SWITCH(name) bool name();
#include "platform/kernel_control/switches.def"
#undef SWITCH

}  // namespace KelmCtl::Pexa::PexaUtil

extern "C" {

/// Returns false if the host agent must be notified whenever a disk of this cluster has changed its capacity.
bool Pexa_IsVFVCSDCompatible(const PEXAUUID* cluster);
/// Returns true if the cluster of this disk group is encrypted.
bool PexaIsEncryptedCluster(const PEXAUUID* diskGroup);

}  // extern "C"
