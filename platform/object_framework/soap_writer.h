// Framework values as SOAP text. The text carries their types, so that a reader needs to know nothing.
#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Welmo::System {
class FileWriter;
}

namespace Ardel {

class Version;

/// One root element, named after the version; nothing is left out for it. Unset properties and empty arrays are not
/// written. Secret properties are: the text is for a reader who needs them, and not for the log.
/// Raises a runtime fault for objects that are nested more than 100 deep, or whose types are not registered.
std::string SerializeObjectToSoap(const Any* value, const Version* version);
void SerializeObjectToSoap(const Any* value, Welmo::System::FileWriter* writer, const Version* version);

}  // namespace Ardel
