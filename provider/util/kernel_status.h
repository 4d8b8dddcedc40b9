#pragma once

#include "platform/directory/kernel_status_codes.h"

/// Returns the description of a kernel status for logs and faults. It is a constant, so nothing is allocated. Takes no
/// lock.
const char* KelmStatusToString(KELM_ReturnStatus status);
