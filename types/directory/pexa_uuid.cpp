#include "types/directory/pexa_uuid.h"

std::string PexaUuidToText(const PEXAUUID& uuid) {
    static constexpr char kDigits[] = "0123456789abcdef";
    unsigned char bytes[sizeof uuid];
    std::memcpy(bytes, &uuid, sizeof uuid);
    std::string text;
    text.reserve(36);
    for (size_t i = 0; i < sizeof bytes; ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        text += kDigits[bytes[i] >> 4];
        text += kDigits[bytes[i] & 15];
    }
    return text;
}
