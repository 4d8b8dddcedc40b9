// Functions of scripts that others call, from any thread. What these functions raise is logged and goes no further, and
// once the interpreter has ended they aren't called any more.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace PyPexa {

/// The status of objects has changed, and the host agent knows.
void CallPyObjStatusCallback();

/// The function that was set under this name; empty for none. It outlives a later one of the same name.
std::function<void(const std::string& text, std::uint64_t number)> FindPhonehomeCallback(const std::string& name);

}  // namespace PyPexa
