// Functions that return whether a feature switch of the kernel is on.
#pragma once

#include "platform/directory/pexa_uuid.h"

namespace KelmCtl::Pexa::PexaUtil {

// Declares a function for each feature switch. All of them throw PexaCtlException on failure.
#define SWITCH(name) bool name();
#include "platform/kernel_control/switches.def"
#undef SWITCH

}  // namespace KelmCtl::Pexa::PexaUtil

inline bool Pexa_IsVFVCSDCompatible(const PEXAUUID&) { return KelmCtl::Pexa::PexaUtil::Pexa_IsVFVCSDCompatible(); }
inline bool PexaIsEncryptedCluster() { return KelmCtl::Pexa::PexaUtil::PexaIsEncryptedCluster(); }
