// Checks texts for characters that XML forbids, and escapes characters that have a special meaning in XML.
#pragma once

#include <string>
#include <string_view>

namespace Ardel {

/// Appends the text as the content of an XML element. Returns false and appends nothing if XML can't contain the text,
/// because it has a forbidden character or isn't valid UTF-8.
bool AppendXmlText(std::string& out, std::string_view text);

/// Returns true if the text is valid UTF-8, and has no characters or references that XML forbids. References are
/// allowed if they name a character that XML allows, or are one of the five names that XML defines, such as "&amp;". In
/// CDATA sections and comments, references aren't checked.
bool IsXmlDocumentText(std::string_view text);

}  // namespace Ardel
