// SOAP texts element by element, for the framework's own use.
#pragma once

#include <pugixml.hpp>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/object_framework/soap_layout.h"

namespace Ardel {

/// Appends an element that names its value's type.
void AppendSoapElement(std::string& out, const SoapTag& tag, const Any* value);
void AppendSoapText(std::string& out, const SoapTag& tag, const std::string& text);

class SoapDocument {
public:
    /// Takes the text apart in place. Raises a runtime fault for a text that is no XML, or has a document type.
    explicit SoapDocument(std::string text);

    pugi::xml_node GetRoot() const { return _document.document_element(); }
    /// The value of an element that names its type. Raises a runtime fault when it holds none.
    static Welmo::Ref<Any> Read(pugi::xml_node element);
    static std::string ReadText(pugi::xml_node element);

private:
    std::string _text;
    pugi::xml_document _document;
};

}  // namespace Ardel
