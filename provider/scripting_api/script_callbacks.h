// Calls Python functions that scripts have registered as callbacks. All functions can be called from any thread. If a
// callback fails, the error is logged and not thrown. After the interpreter has ended, the calls do nothing.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace PyPexa {

/// Tells the script that the status of objects has changed. The host agent has already been notified at this point.
void CallPyObjStatusCallback();

/// Returns the callback that a script has registered under this name, or an empty function if there is none. The
/// returned function remains valid even if the script registers another one later.
std::function<void(const std::string& text, std::uint64_t number)> FindPhonehomeCallback(const std::string& name);

}  // namespace PyPexa
