// Reads the storage kernel's advanced options. options.def lists them with their default values.
#pragma once

#include <cstdint>
#include <string>

namespace KelmCtl::Adv::AdvancedOptionApi {

/// Returns the option's current value. Throws HostCtlException if the option doesn't exist or the call fails.
int64_t AdvOptGetIntegerValue(const std::string& group, const std::string& name);

}  // namespace KelmCtl::Adv::AdvancedOptionApi
