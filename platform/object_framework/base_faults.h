// Functions that create and raise faults.
#pragma once

#include <string>

#include "platform/object_framework/faults.h"
#include "platform/object_framework/values.h"

namespace Ardel {

/// Adds a message with this text to the fault. The message's key is the name of the fault's type.
void AddFaultMessage(MethodFault& fault, const std::string& text);

/// Returns a new fault with this text. If the fault's type has a property `reason`, the text is stored there, and
/// otherwise as a message in `faultMessages`.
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

/// Raises Fault::InvalidArgument for the parameter with this name. `reason` becomes the fault's message, unless it is
/// empty.
[[noreturn]] void ThrowInvalidArgument(const std::string& parameter, const std::string& reason = "");
/// Raises Fault::AccessDenied. `privilege` is the privilege that the caller would need.
[[noreturn]] void ThrowAccessDenied(const std::string& privilege);
[[noreturn]] void ThrowManagedObjectNotFound(const std::string& id);
[[noreturn]] void ThrowNotSupported();
/// Raises Fault::NotSupported with a message that names the operation.
[[noreturn]] void ThrowNotSupported(const std::string& operation);
Welmo::Ref<MethodFault> MakeSystemError(const std::string& reason);

}  // namespace Ardel
