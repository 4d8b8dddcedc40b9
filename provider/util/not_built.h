#pragma once

#include <string>

/// Throws Ardel::Fault::NotSupported with a message that names the operation, for what this version can't do yet.
[[noreturn]] void ThrowNotBuilt(const std::string& operation);
