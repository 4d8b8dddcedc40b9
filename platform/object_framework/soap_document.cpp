/*
 * Turns a string into a parsed XML tree and throws a RuntimeFault for texts it doesn't accept. The
 * limit and character checks look at the raw text, so they must run before the parser, which
 * rewrites the same buffer in place. The tree's strings point into that buffer, so it has to live
 * as long as the document.
 */
#include "platform/object_framework/soap_document.h"

#include <algorithm>

#include "platform/object_framework/fault.h"
#include "platform/object_framework/xml_text.h"

namespace Ardel {

namespace {

std::size_t CountMarkupCharacters(const std::string& text) {
    return static_cast<std::size_t>(std::ranges::count(text, '<') + std::ranges::count(text, '='));
}

}  // namespace

SoapDocument::SoapDocument(std::string text, SoapLimits limits) : _text(std::move(text)), _objectsLeft(limits.objects) {
    // Counts the characters only if the text is long enough to exceed the limit.
    if (_text.size() > limits.markupCharacters && CountMarkupCharacters(_text) > limits.markupCharacters) {
        ThrowRuntimeFault("The text has too many elements and attributes");
    }
    if (!IsXmlDocumentText(_text)) ThrowRuntimeFault("The text contains characters or references that XML forbids");
    // parse_doctype keeps a document type declaration as a node, which the check below needs to
    // find it. parse_embed_pcdata stores an element's leading text in the element itself, where
    // the reader looks first.
    constexpr unsigned kOptions = pugi::parse_escapes | pugi::parse_eol | pugi::parse_cdata |
                                  pugi::parse_ws_pcdata_single | pugi::parse_embed_pcdata | pugi::parse_doctype;
    const pugi::xml_parse_result result =
        _document.load_buffer_inplace(_text.data(), _text.size(), kOptions, pugi::encoding_utf8);
    if (!result) {
        ThrowRuntimeFault("The text is not valid XML: " + std::string(result.description()) + " at byte " +
                          std::to_string(result.offset));
    }
    if (_document.find_child([](pugi::xml_node node) { return node.type() == pugi::node_doctype; })) {
        ThrowRuntimeFault("The text has a document type declaration");
    }
    if (GetRoot().next_sibling()) ThrowRuntimeFault("The text has more than one root element");
}

}  // namespace Ardel
