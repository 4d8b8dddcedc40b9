#pragma once

#include <string_view>

#include "platform/directory/pexa_uuid.h"

/// The prefix of container ids. A container id identifies a mounted datastore: the prefix is followed by two groups of
/// 16 hexadecimal digits.
inline constexpr const char* kContainerPrefix = "pexa:";

/// Reads a container id from the beginning of the text, and ignores what follows it. A byte may have only one digit.
/// Returns false if the text doesn't begin with a container id.
bool ScanContainerId(std::string_view text, PEXAUUID& container);
