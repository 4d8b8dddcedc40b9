// The kernel's advanced options; options.def has them all.
#pragma once

#include <cstdint>
#include <string>

namespace KelmCtl::Adv::AdvancedOptionApi {

/// Throws HostCtlException, also for an option that doesn't exist.
int64_t AdvOptGetIntegerValue(const std::string& group, const std::string& name);

}  // namespace KelmCtl::Adv::AdvancedOptionApi
