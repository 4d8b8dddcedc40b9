#include "platform/directory/pexa_uuid.h"

#include <charconv>
#include <span>

#include "platform/directory/container_id.h"

namespace {

// A bit mask of the bytes that have a hyphen before them in the text.
constexpr unsigned kUuidGroups = 1 << 4 | 1 << 6 | 1 << 8 | 1 << 10;
constexpr unsigned kContainerGroups = 1 << 8;
constexpr bool StartsGroup(unsigned groups, size_t byte) { return (groups >> byte & 1) != 0; }

// Reads a uuid from the beginning of the text. Returns the number of characters read, or 0 if the text doesn't begin
// with a uuid. In that case, sets only the bytes of `uuid` before the first error.
size_t Scan(std::string_view text, PEXAUUID& uuid, unsigned groups = kUuidGroups) {
    const std::span bytes = std::as_writable_bytes(std::span(uuid.words));
    const char* next = text.data();
    const char* const end = next + text.size();
    for (size_t i = 0; i < bytes.size(); ++i) {
        if (StartsGroup(groups, i) && (next == end || *next++ != '-')) return 0;
        unsigned char byte = 0;
        const auto [after, error] = std::from_chars(next, end - next > 2 ? next + 2 : end, byte, 16);
        if (error != std::errc()) return 0;
        bytes[i] = std::byte{byte};
        next = after;
    }
    return static_cast<size_t>(next - text.data());
}

}  // namespace

std::string PexaUuidToText(const PEXAUUID& uuid) {
    static constexpr char kDigits[] = "0123456789abcdef";
    unsigned char bytes[sizeof uuid];
    std::memcpy(bytes, &uuid, sizeof uuid);
    std::string text;
    text.reserve(36);
    for (size_t i = 0; i < sizeof bytes; ++i) {
        if (StartsGroup(kUuidGroups, i)) text += '-';
        text += kDigits[bytes[i] >> 4];
        text += kDigits[bytes[i] & 15];
    }
    return text;
}

bool PexaUuidFromText(std::string_view text, PEXAUUID& uuid) {
    constexpr size_t kLength = 36;
    PEXAUUID found;
    if (text.size() != kLength || Scan(text, found) != kLength) return false;
    uuid = found;
    return true;
}

bool ScanPexaUuid(std::string_view text, PEXAUUID& uuid) {
    PEXAUUID found;
    if (Scan(text, found) == 0) return false;
    uuid = found;
    return true;
}

PEXAUUID ScanPartialUuid(std::string_view text) {
    PEXAUUID uuid{};
    Scan(text, uuid);
    return uuid;
}

bool ScanContainerId(std::string_view text, PEXAUUID& container) {
    constexpr std::string_view kPrefix = kContainerPrefix;
    return text.starts_with(kPrefix) && Scan(text.substr(kPrefix.size()), container, kContainerGroups) != 0;
}
