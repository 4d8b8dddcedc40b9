#pragma once

#include <string_view>

#include "platform/directory/pexa_uuid.h"

/// The identifier under which a datastore is mounted has this and two groups of 16 hexadecimal digits.
inline constexpr const char* kContainerPrefix = "pexa:";

/// Reads such an identifier. One digit is enough for a byte, and what follows is ignored.
bool ScanContainerId(std::string_view text, PEXAUUID& container);
