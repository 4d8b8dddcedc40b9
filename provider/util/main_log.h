#pragma once

#include "platform/runtime/log.h"

/// The process's own log, for what has none of its own.
inline const Welmo::Service::Logger& MainLog() { return *Welmo::Service::Logger::sDefaultLogger; }
