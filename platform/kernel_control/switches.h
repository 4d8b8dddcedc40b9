// The kernel's feature switches.
#pragma once

#include "platform/directory/pexa_uuid.h"

namespace KelmCtl::Pexa::PexaUtil {

// Each throws PexaCtlException.
#define SWITCH(name) bool name();
#include "platform/kernel_control/switches.def"
#undef SWITCH

}  // namespace KelmCtl::Pexa::PexaUtil

inline bool Pexa_IsVFVCSDCompatible(const PEXAUUID&) { return KelmCtl::Pexa::PexaUtil::Pexa_IsVFVCSDCompatible(); }
inline bool PexaIsEncryptedCluster() { return KelmCtl::Pexa::PexaUtil::PexaIsEncryptedCluster(); }
