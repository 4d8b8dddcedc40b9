#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "platform/directory/pexa_uuid.h"

namespace Hostsvc {

/// How many characters a text in UTF-8 has.
inline std::size_t CountCharacters(std::string_view text) {
    return static_cast<std::size_t>(std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

/// "one, two"
inline std::string JoinNames(const std::vector<std::string>& names) {
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : ", ") + name;
    return text;
}

/// A uuid as the kernel tells its clusters, with which they are compared. What is no uuid stays as it is.
inline std::string NormalizeUuid(const std::string& text) {
    PEXAUUID uuid;
    return PexaUuidFromText(text, uuid) ? PexaUuidToText(uuid) : text;
}

}  // namespace Hostsvc
