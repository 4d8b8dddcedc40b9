// Reads values of any type from SOAP text.
#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Welmo::System {
class FileReader;
}

namespace Ardel {

/// Returns the value that SerializeObjectToSoap() wrote. The text says which type the value has. To get a value of a
/// certain class, pass the result to NarrowAnyTo().
///
/// The text may come from an untrusted source. Throws a RuntimeFault if the text is malformed, contains an unknown type
/// or property, has a document type declaration, or nests objects more than 100 deep.
Welmo::Ref<Any> DeserializeSoapToObject(const std::string& text);
Welmo::Ref<Any> DeserializeSoapToObject(Welmo::System::FileReader* reader);

}  // namespace Ardel
