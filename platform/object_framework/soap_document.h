// Reads and writes single XML elements of SOAP texts. Only the framework itself uses this file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <pugixml.hpp>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/object_framework/soap_layout.h"

namespace Ardel {

/// Appends a value as an XML element, which also contains the value's type.
void AppendSoapElement(std::string& out, const SoapTag& tag, const Any* value);
/// Appends a string as an XML element without a type.
void AppendSoapText(std::string& out, const SoapTag& tag, const std::string& text);

/// Limits how much memory a text may take when it is read. This is necessary because a few bytes of text can create an
/// XML element, or an object that takes 1 KB.
struct SoapLimits {
    std::size_t markupCharacters = SIZE_MAX;  // the number of "<" and "=": each element and attribute has one
    std::size_t objects = SIZE_MAX;
};

/// An XML text whose elements can be read as Any objects.
class SoapDocument {
public:
    /// Parses the text. Throws a RuntimeFault if it isn't valid XML, has a document type declaration, or has more
    /// markup than the limits allow.
    explicit SoapDocument(std::string text, SoapLimits limits = {});

    pugi::xml_node GetRoot() const { return _document.document_element(); }
    /// Returns the value of an element that names its type. Throws a RuntimeFault if the element doesn't contain a
    /// valid value, or if the values read so far have more objects than the limits allow.
    Welmo::Ref<Any> Read(pugi::xml_node element);
    static std::string ReadText(pugi::xml_node element);
    /// Returns true if Read() would return null for this element.
    static bool IsNull(pugi::xml_node element);
    /// Returns true if Read() would return a string for this element.
    static bool IsText(pugi::xml_node element);

private:
    std::string _text;
    std::size_t _objectsLeft;
    pugi::xml_document _document;
};

}  // namespace Ardel
