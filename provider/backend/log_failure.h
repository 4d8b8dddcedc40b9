#pragma once

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/log.h"

namespace Pexasvc {

/// Runs the operation and returns its result. If the storage kernel throws an exception, logs it with the message
/// `failure` and throws it again.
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
