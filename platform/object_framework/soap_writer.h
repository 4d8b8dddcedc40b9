// Writes values of any type as SOAP text. The text includes their types, so it can be read without knowing them.
#pragma once

#include <string>

#include "platform/object_framework/any.h"

namespace Welmo::System {
class FileWriter;
}

namespace Ardel {

class Version;

/// Returns the value as XML text with one root element. Unset properties and empty arrays are omitted. The root element
/// names the `version`, but properties that are newer than this version are written, too.
///
/// The text contains secret properties, so don't log it.
///
/// Throws a RuntimeFault if objects are nested more than 100 deep, or if their types aren't registered.
std::string SerializeObjectToSoap(const Any* value, const Version* version);
void SerializeObjectToSoap(const Any* value, Welmo::System::FileWriter* writer, const Version* version);

}  // namespace Ardel
