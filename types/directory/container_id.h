#pragma once

#include <string_view>

#include "types/directory/pexa_uuid.h"

/// Reads the identifier under which a datastore is mounted: "pexa:" and two groups of 16 hexadecimal digits. One digit
/// is enough for a byte, and what follows is ignored.
bool ScanContainerId(std::string_view text, PEXAUUID& container);
