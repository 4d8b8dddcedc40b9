#pragma once

#include <string_view>

#include "platform/directory/kernel_status_codes.h"
#include "platform/runtime/call_gate.h"

/// Lets tests hold a call or make it fail. Each simulated operation that returns a kernel status calls this function
/// first. Returns the status that a test injected, or KELM_OK if the operation should continue.
inline KELM_ReturnStatus EnterForStatus(std::string_view call, std::string_view subject = {}) {
    return static_cast<KELM_ReturnStatus>(Welmo::CallGate::Enter(call, subject));
}

/// Does the same for a C function. Ends the process if a test makes the call throw, because C functions can't throw.
inline KELM_ReturnStatus EnterCFunction(std::string_view call, std::string_view subject = {}) noexcept {
    return EnterForStatus(call, subject);
}
