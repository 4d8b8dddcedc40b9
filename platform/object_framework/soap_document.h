// SOAP texts element by element, for the framework's own use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <pugixml.hpp>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/object_framework/soap_layout.h"

namespace Ardel {

/// Appends an element that names its value's type.
void AppendSoapElement(std::string& out, const SoapTag& tag, const Any* value);
void AppendSoapText(std::string& out, const SoapTag& tag, const std::string& text);

/// What a text may make its reader allocate. Few bytes are enough for an element and for an object of 1 KB.
struct SoapLimits {
    std::size_t marks = SIZE_MAX;  // "<" and "=", of which each element and each attribute has one
    std::size_t objects = SIZE_MAX;
};

class SoapDocument {
public:
    /// Takes the text apart in place. Raises a runtime fault for a text that is no XML, or has a document type.
    explicit SoapDocument(std::string text, SoapLimits limits = {});

    pugi::xml_node GetRoot() const { return _document.document_element(); }
    /// The value of an element that names its type. Raises a runtime fault when it holds none, or when the document's
    /// values have more objects than its limits allow.
    Welmo::Ref<Any> Read(pugi::xml_node element);
    static std::string ReadText(pugi::xml_node element);
    /// What Read would return: null, or a text.
    static bool IsNull(pugi::xml_node element);
    static bool HoldsText(pugi::xml_node element);

private:
    std::string _text;
    std::size_t _objectsLeft;
    pugi::xml_document _document;
};

}  // namespace Ardel
