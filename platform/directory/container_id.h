#pragma once

#include <string_view>

#include "platform/directory/pexa_uuid.h"

/// The prefix of container ids, which identify mounted datastores. In a container id, two groups of 16 hexadecimal
/// digits follow the prefix.
inline constexpr const char* kContainerPrefix = "pexa:";

/// Reads a container id from the beginning of the text, and ignores what follows it. Also accepts bytes that are
/// written with a single digit. Returns false if the text doesn't begin with a container id.
bool ScanContainerId(std::string_view text, PEXAUUID& container);
