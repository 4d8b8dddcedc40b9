#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

namespace Hostsvc {

/// How many characters a text in UTF-8 has.
inline std::size_t CountCharacters(std::string_view text) {
    return static_cast<std::size_t>(std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

}  // namespace Hostsvc
