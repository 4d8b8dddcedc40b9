#pragma once

#include "platform/runtime/log.h"

namespace Pexasvc {

/// Returns the logger for all messages of the storage backend.
Welmo::Service::Logger& Log();

}  // namespace Pexasvc
