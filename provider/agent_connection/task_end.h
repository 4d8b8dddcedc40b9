#pragma once

#include "platform/base_types/tasks.h"
#include "platform/runtime/log.h"

namespace Pexa::PyPexaMOProviderUtil {

/// Ends the task. The task fails if there is a `fault`, and otherwise succeeds with `result`. Throws no exceptions.
///
/// If the host agent refuses, repeats the call up to 10 times, once per second. After that, tries again in the
/// background every 10 s for up to a day, because clients would otherwise wait for the task indefinitely. Stops trying
/// if the task no longer exists or has already ended.
void EndTask(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault);

}  // namespace Pexa::PyPexaMOProviderUtil
