#pragma once

#include "platform/directory/kernel_status_codes.h"

/// Returns a static string that describes the kernel status, for logs and faults.
const char* KelmStatusToString(KELM_ReturnStatus status);
