#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Welmo::StringUtil {

/// Parses a decimal integer with an optional sign. Throws Exception if the text is anything else.
std::int64_t ParseInt(std::string_view text);

bool IsXmlCharacter(std::uint32_t code);
/// Returns the length in bytes of the first character of `text`, which must be UTF-8 and start with a character outside
/// ASCII. Returns 0 if that character is incomplete, invalid, or not allowed in XML.
std::size_t MeasureMultiByte(std::string_view text);

std::string Base64Encode(std::string_view bytes);
/// Decodes Base64, and ignores spaces, tabs and line breaks. Throws Exception if the text contains other characters or
/// has a wrong length.
std::string Base64Decode(std::string_view text);

}  // namespace Welmo::StringUtil
