// Storage uuids and their texts, as the kernel library reads and writes them.
#pragma once

#include <string>

#include "platform/directory/pexa_uuid.h"

/// A new uuid's text, which the caller frees; null when there is none to be had.
char* UUID_CreateRandom();
/// Writes the text's uuid in its canonical form into `packed`, which has so many bytes. 0: it isn't one.
int UUID_PackText(const char* text, char* packed, int length);

namespace KelmCtl::Pexa::PexaUtil {

/// 8-4-4-4-12 hexadecimal digits.
bool IsValidUuid(const std::string& text);
/// Throws PexaCtlException for a text that is none.
PEXAUUID StringToPexaUuid(const std::string& text);
PEXAUUID ConvertFromPexaUuidStr(const std::string& text);
std::string PexaUuidToString(const PEXAUUID& uuid);
/// A datastore's container id, as its folder below /bvfs/volumes is called: "pexa:" and two groups of 16 digits.
std::string PexaFmtUuidToNuvkoFmtStr(const PEXAUUID& uuid);

}  // namespace KelmCtl::Pexa::PexaUtil
