/*
 * Does the bookkeeping around a script's call: admission to the module, call counts, and the
 * operation id for the storage kernel.
 */
#include "provider/scripting_api/calling.h"

#include <charconv>
#include <cstdint>
#include <functional>

#include "platform/interpreter_bridge/op_id.h"
#include "platform/object_framework/base_faults.h"
#include "provider/scripting_api/idle_monitor.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {

ActiveCall::ActiveCall(const char* name) {
    // If the constructor throws, the destructor doesn't run, so a refused call never reaches
    // Leave().
    if (GetModule().active.EnterCall()) return;
    GetModule().logger->Log(Welmo::LEVEL_WARNING, "Return error for API %1, YORX is going down!", name);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("KELM_SHUTTING_DOWN");
}

ActiveCall::~ActiveCall() { GetModule().active.Leave(); }

void CallCounter::Count() {
    const int before = calls++;
    if (before % 10 == 0) GetModule().logger->Log(Welmo::LEVEL_VERBOSE, "%1 is called %2 times", name, before);
}

CountedCall::CountedCall(CallCounter& counter) {
    // The member `_unlock` is initialized before this body, so the interpreter lock is already
    // released here.
    CountCallForYorxMonitor(counter.name);
    counter.Count();
}

std::string MapCallerOpIdToPexaOpId() {
    const std::string opId = PyCppArdel::OpIdOnStack::GetOpId();
    // Eight characters hold any 32-bit number in hexadecimal. The string ends where to_chars()
    // stopped, so it needs no terminator.
    char digits[8];
    const auto hash = static_cast<std::uint32_t>(std::hash<std::string>()(opId));
    const std::string mapped(digits, std::to_chars(digits, digits + sizeof(digits), hash, 16).ptr);
    GetModule().logger->Log(Welmo::LEVEL_INFO, "Tarro opID %1 maps to Pexa opID %2", opId, mapped);
    return mapped;
}

}  // namespace PyPexa
