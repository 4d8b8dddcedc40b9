// Creates storage uuids, and converts them to and from text.
#pragma once

#include <string>

#include "platform/directory/pexa_uuid.h"

extern "C" {

/// Returns the text of a new random uuid, or null on failure. The caller must free the text.
char* UUID_CreateRandom();
/// Writes the uuid's canonical text to `packed`, which has `length` bytes. Returns 0 if `text` isn't a uuid or `packed`
/// is too small, otherwise 1.
int UUID_PackText(const char* text, char* packed, int length);

}  // extern "C"

namespace KelmCtl::Pexa::PexaUtil {

/// Returns true if the text has the form of a uuid: 8-4-4-4-12 hexadecimal digits.
bool IsValidUuid(const std::string& text);
/// Throws PexaCtlException if the text isn't a uuid.
PEXAUUID StringToPexaUuid(const std::string& text);
PEXAUUID ConvertFromPexaUuidStr(const std::string& text);
std::string PexaUuidToString(const PEXAUUID& uuid);
/// Returns the container id of a datastore, which is also the name of its folder in /bvfs/volumes: "pexa:" followed by
/// two groups of 16 hexadecimal digits.
std::string PexaFmtUuidToNuvkoFmtStr(const PEXAUUID& uuid);

}  // namespace KelmCtl::Pexa::PexaUtil
