#pragma once

#include "platform/base_types/faults.h"
#include "platform/directory/kernel_status_codes.h"

/// How the kernel ends a decommission, beside the codes that others know too.
inline constexpr KELM_ReturnStatus KELM_BUSY = 0xbad0004;
inline constexpr KELM_ReturnStatus KELM_IO_ERROR = 0xbad000a;
inline constexpr KELM_ReturnStatus KELM_WAIT_INTERRUPTED = 0xbad0032;
inline constexpr KELM_ReturnStatus KELM_PERMISSION_DENIED = 0xbad005a;

namespace Hostsvc {

/// What a kernel status means for an operation that moves data off this host. For success, the fault stays as it is.
void MakeDecommissionFault(KELM_ReturnStatus status, Welmo::Ref<Ardel::MethodFault>& fault);

}  // namespace Hostsvc
