// What the module needs of the process that imports it.
#pragma once

#include "platform/runtime/log.h"

namespace PexaPerfQuery {

/// The module's logger. Levels: 3 failures, 4 rejected input and detours, 5 progress, 6 detail.
Welmo::Service::Logger& Log();

/// Readies the process: in a plain script it also starts the application. Called with the interpreter lock held, before
/// anything else. False, with a line in the log, when that failed; the next call tries again.
bool InitPerfQueryEnv();

}  // namespace PexaPerfQuery
