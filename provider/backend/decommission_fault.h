#pragma once

#include "platform/base_types/faults.h"
#include "platform/directory/kernel_status_codes.h"

/// Status codes that the kernel returns if it can't evacuate a host or disk. More codes are in kernel_status_codes.h.
inline constexpr KELM_ReturnStatus KELM_BUSY = 0xbad0004;
inline constexpr KELM_ReturnStatus KELM_IO_ERROR = 0xbad000a;
inline constexpr KELM_ReturnStatus KELM_WAIT_INTERRUPTED = 0xbad0032;
inline constexpr KELM_ReturnStatus KELM_PERMISSION_DENIED = 0xbad005a;

namespace Hostsvc {

/// Sets `fault` to the fault that API callers get if the kernel ends the decommissioning of a host or disk with
/// `status`. Leaves `fault` unchanged if `status` is KELM_OK.
void MakeDecommissionFault(KELM_ReturnStatus status, Welmo::Ref<Ardel::MethodFault>& fault);

}  // namespace Hostsvc
