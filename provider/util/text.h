#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "platform/directory/pexa_uuid.h"

namespace Hostsvc {

/// Returns the number of characters in a UTF-8 string.
inline std::size_t CountCharacters(std::string_view text) {
    return static_cast<std::size_t>(std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

/// Joins the names with commas, for example "one, two".
inline std::string JoinNames(const std::vector<std::string>& names) {
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : ", ") + name;
    return text;
}

/// Converts a UUID to the format in which the kernel returns the UUIDs of clusters, so that it can be compared with
/// them. Returns `text` unchanged if it isn't a UUID.
inline std::string NormalizeUuid(const std::string& text) {
    PEXAUUID uuid;
    return PexaUuidFromText(text, uuid) ? PexaUuidToText(uuid) : text;
}

}  // namespace Hostsvc
