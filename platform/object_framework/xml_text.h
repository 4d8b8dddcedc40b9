// Characters in XML: what a text may hold, and how the others are written.
#pragma once

#include <string>
#include <string_view>

namespace Ardel {

/// Appends the text as an element's content. False, with nothing appended, when XML cannot hold it: it has a forbidden
/// character or is not UTF-8.
bool AppendXmlText(std::string& out, std::string_view text);

/// True for UTF-8 without forbidden characters, in which every reference, outside of sections and comments, is one of
/// XML's own five or names a character that XML allows.
bool IsXmlDocumentText(std::string_view text);

}  // namespace Ardel
