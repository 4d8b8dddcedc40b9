#pragma once

#include "platform/runtime/log.h"

namespace Pexasvc {

/// Where everything in this folder writes its lines.
Welmo::Service::Logger& Log();

}  // namespace Pexasvc
