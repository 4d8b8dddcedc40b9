// The framework's own faults, and short ways to raise those that it needs itself.
#pragma once

#include <string>

#include "platform/object_framework/faults.h"
#include "platform/object_framework/values.h"

namespace Ardel {

/// Raises a fault that has a reason, with this text as its reason.
template <class Fault>
[[noreturn]] void ThrowFaultWithMsg(const std::string& reason) {
    Welmo::Ref<Fault> fault(new Fault);
    fault->reason = reason;
    fault->Raise();
}

/// Raises Fault::InvalidArgument with the parameter's name, and with the reason as its message.
[[noreturn]] void ThrowInvalidArgument(const std::string& parameter, const std::string& reason = "");
/// Raises Fault::AccessDenied with the privilege that is missing.
[[noreturn]] void ThrowAccessDenied(const std::string& privilege);
[[noreturn]] void ThrowManagedObjectNotFound(const std::string& id);
[[noreturn]] void ThrowNotSupported();
/// With a message that names the operation.
[[noreturn]] void ThrowNotSupported(const std::string& operation);
Welmo::Ref<MethodFault> MakeSystemError(const std::string& reason);

}  // namespace Ardel
