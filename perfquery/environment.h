// Initializes the process that imports the Python module PexaPerfQuery.
#pragma once

#include "platform/runtime/log.h"

namespace PexaPerfQuery {

/// Returns the module's logger. The module logs failures with the level 3, rejected input and fallbacks with 4,
/// progress with 5, and details with 6.
Welmo::Service::Logger& Log();

/// Prepares the process for the module. Each of the module's functions calls this first, while it holds the interpreter
/// lock. In a Python script outside the daemon, this also initializes the runtime. If anything fails, logs the reason
/// and returns false; the next call then tries again.
bool InitPerfQueryEnv();

}  // namespace PexaPerfQuery
