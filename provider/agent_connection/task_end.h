#pragma once

#include "platform/base_types/tasks.h"
#include "platform/runtime/log.h"

namespace Pexa::PyPexaMOProviderUtil {

/// Ends the task: in error with the fault, or without one in success with the result. Throws nothing: a task that never
/// ended would be followed for ever. While the host agent refuses its end, it is told again each second, ten times, and
/// then by a timer, for a day at the most, unless the task is gone.
void EndTask(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault);

}  // namespace Pexa::PyPexaMOProviderUtil
