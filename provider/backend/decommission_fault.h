#pragma once

#include "platform/base_types/faults.h"
#include "platform/directory/kernel_status_codes.h"

/// Status codes that the kernel returns if it can't evacuate a host or disk. More codes are in kernel_status_codes.h.
inline constexpr KELM_ReturnStatus KELM_BUSY = 0xbad0004;
inline constexpr KELM_ReturnStatus KELM_IO_ERROR = 0xbad000a;
inline constexpr KELM_ReturnStatus KELM_WAIT_INTERRUPTED = 0xbad0032;
inline constexpr KELM_ReturnStatus KELM_PERMISSION_DENIED = 0xbad005a;

namespace Hostsvc {

/// Converts the status with which the kernel ended the decommissioning of a host or disk into a fault for API callers.
/// Leaves `fault` unchanged if the status is KELM_OK.
void MakeDecommissionFault(KELM_ReturnStatus status, Welmo::Ref<Ardel::MethodFault>& fault);

}  // namespace Hostsvc
