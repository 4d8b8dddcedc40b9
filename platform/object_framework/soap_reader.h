// Reading SOAP text back into framework values.
#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Welmo::System {
class FileReader;
}

namespace Ardel {

/// The value that SerializeObjectToSoap wrote; the text tells its type. The text may come from anywhere: whatever is
/// wrong with it (malformed, an unknown type or property, a document type, objects nested more than 100 deep) raises a
/// runtime fault. Who expects a certain type narrows the result.
Welmo::Ref<Any> DeserializeSoapToObject(const std::string& text);
Welmo::Ref<Any> DeserializeSoapToObject(Welmo::System::FileReader* reader);

}  // namespace Ardel
