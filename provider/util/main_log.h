#pragma once

#include "platform/runtime/log.h"

/// Returns the process's default logger, for code that has no logger of its own.
inline const Welmo::Service::Logger& MainLog() { return *Welmo::Service::Logger::sDefaultLogger; }
