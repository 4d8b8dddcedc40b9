#include "types/directory/pexa_uuid.h"

#include <charconv>

namespace {

// A hyphen comes before these bytes.
constexpr bool StartsGroup(size_t byte) { return byte == 4 || byte == 6 || byte == 8 || byte == 10; }

}  // namespace

std::string PexaUuidToText(const PEXAUUID& uuid) {
    static constexpr char kDigits[] = "0123456789abcdef";
    unsigned char bytes[sizeof uuid];
    std::memcpy(bytes, &uuid, sizeof uuid);
    std::string text;
    text.reserve(36);
    for (size_t i = 0; i < sizeof bytes; ++i) {
        if (StartsGroup(i)) text += '-';
        text += kDigits[bytes[i] >> 4];
        text += kDigits[bytes[i] & 15];
    }
    return text;
}

bool PexaUuidFromText(std::string_view text, PEXAUUID& uuid) {
    unsigned char bytes[sizeof uuid];
    if (text.size() != 36) return false;
    const char* next = text.data();
    for (size_t i = 0; i < sizeof bytes; ++i) {
        if (StartsGroup(i) && *next++ != '-') return false;
        if (std::from_chars(next, next + 2, bytes[i], 16).ptr != next + 2) return false;
        next += 2;
    }
    std::memcpy(&uuid, bytes, sizeof uuid);
    return true;
}
