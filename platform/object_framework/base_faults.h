// The framework's own faults, and short ways to raise those that it needs itself.
#pragma once

#include <string>

#include "platform/object_framework/faults.h"
#include "platform/object_framework/values.h"

namespace Ardel {

/// Adds a message with this text to the fault. The message's key is the fault's type name.
void AddFaultMessage(MethodFault& fault, const std::string& text);

/// Returns a fault with this text: as its `reason` if its type has one, otherwise in `faultMessages`.
template <class Fault>
Welmo::Ref<Fault> MakeFaultWithMsg(const std::string& text) {
    Welmo::Ref<Fault> fault(new Fault);
    if constexpr (requires { fault->reason; }) {
        fault->reason = text;
    } else {
        AddFaultMessage(*fault, text);
    }
    return fault;
}

/// Raises the fault that MakeFaultWithMsg() returns.
template <class Fault>
[[noreturn]] void ThrowFaultWithMsg(const std::string& text) {
    MakeFaultWithMsg<Fault>(text)->Raise();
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
