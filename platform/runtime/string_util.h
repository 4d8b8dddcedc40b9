#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Welmo::StringUtil {

/// A whole number in decimal digits, with an optional sign. Throws Exception on anything else.
std::int64_t ParseInt(std::string_view text);

std::string Base64Encode(std::string_view bytes);
/// Blanks and line ends are passed over. Throws Exception on other characters and on a wrong length.
std::string Base64Decode(std::string_view text);

}  // namespace Welmo::StringUtil
