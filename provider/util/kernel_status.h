#pragma once

#include "platform/directory/kernel_status_codes.h"

/// The text of a kernel status, for logs and faults. Allocates nothing, takes no lock; the text is static.
const char* KelmStatusToString(KELM_ReturnStatus status);
