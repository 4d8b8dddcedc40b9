// Initializes the process that imports the Python module PexaPerfQuery.
#pragma once

#include "platform/runtime/log.h"

namespace PexaPerfQuery {

/// Returns the module's logger, which is created at the first call.
Welmo::Service::Logger& Log();

/// Prepares the process for the module. Each of the module's functions calls this first, while it holds the interpreter
/// lock. In a Python script outside the daemon, this also initializes the runtime. If anything fails, logs the reason
/// and returns false. The next call tries again.
bool InitPerfQueryEnv();

}  // namespace PexaPerfQuery
