#pragma once

#include <compare>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

/// A uuid in the storage product. Its text contains the 16 bytes in the order in which they are stored in memory.
struct PEXAUUID {
    uint64_t words[2];

    auto operator<=>(const PEXAUUID&) const = default;
    bool IsZero() const { return words[0] == 0 && words[1] == 0; }
};

/// Represents this host wherever the cluster directory expects a uuid. Only the fourth byte is set, to 2.
inline constexpr PEXAUUID kThisHostUuid{{0x0000000002000000, 0}};

/// Returns the uuid as text: 8-4-4-4-12 lowercase hexadecimal digits.
std::string PexaUuidToText(const PEXAUUID& uuid);
/// Reads a uuid in the format of PexaUuidToText(), but also accepts uppercase digits. Returns false and leaves `uuid`
/// unchanged if the text is anything else.
bool PexaUuidFromText(std::string_view text, PEXAUUID& uuid);
/// Reads a uuid from the beginning of the text, and ignores what follows it. Also accepts bytes that are written with a
/// single digit. Returns false if the text doesn't begin with a uuid.
bool ScanPexaUuid(std::string_view text, PEXAUUID& uuid);
/// Does the same as ScanPexaUuid(), but also accepts a text that doesn't contain a whole uuid. The first byte that
/// can't be read and all bytes after it are zero.
PEXAUUID ScanPartialUuid(std::string_view text);
