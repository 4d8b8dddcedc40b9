#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Welmo::StringUtil {

/// A whole number in decimal digits, with an optional sign. Throws Exception on anything else.
std::int64_t ParseInt(std::string_view text);

bool IsXmlCharacter(std::uint32_t code);
/// The length of the character at the start of the text, whose first byte is beyond ASCII; 0 when it isn't whole UTF-8
/// or XML can't hold it.
std::size_t MeasureMultiByte(std::string_view text);

std::string Base64Encode(std::string_view bytes);
/// Blanks and line ends are passed over. Throws Exception on other characters and on a wrong length.
std::string Base64Decode(std::string_view text);

}  // namespace Welmo::StringUtil
