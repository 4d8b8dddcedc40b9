#pragma once

#include "platform/base_types/faults.h"
#include "platform/directory/kernel_status_codes.h"

namespace Hostsvc {

/// What a kernel status means for an operation that moves data off this host. For success, the fault stays as it is.
void MakeDecommissionFault(KELM_ReturnStatus status, Welmo::Ref<Ardel::MethodFault>& fault);

}  // namespace Hostsvc
