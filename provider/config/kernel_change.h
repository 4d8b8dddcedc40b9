#pragma once

#include "platform/kernel_control/exceptions.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

/// Calls `change`, which changes settings of the storage kernel. If the kernel refuses, logs the reason with the text
/// `failure`, and throws SystemError. Doesn't catch other exceptions.
template <class Change>
void ChangeKernel(const Welmo::Service::Logger& logger, const char* failure, const Change& change) {
    try {
        change();
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        logger.Log(Welmo::LEVEL_ERROR, failure, e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

}  // namespace Hostsvc
