#pragma once

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/log.h"

namespace Pexasvc {

/// Returns what the operation does. What the kernel refuses is logged and goes on to the caller.
template <class Operation>
auto LogFailure(const Welmo::Service::Logger& logger, const char* failure, const Operation& operation) {
    try {
        return operation();
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        logger.Log(Welmo::LEVEL_ERROR, failure, e);
        throw;
    }
}

}  // namespace Pexasvc
