#pragma once

#include <string_view>

#include "platform/directory/kernel_status_codes.h"
#include "platform/runtime/call_gate.h"

/// The first line of an operation that answers a kernel status: the injected one, 0 for none.
inline KELM_ReturnStatus EnterForStatus(std::string_view call, std::string_view subject = {}) {
    return static_cast<KELM_ReturnStatus>(Welmo::CallGate::Enter(call, subject));
}
