#pragma once

#include <compare>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

/// A uuid of the storage product: 16 bytes, shown in the order in which they lie in memory.
struct PEXAUUID {
    uint64_t words[2];

    auto operator<=>(const PEXAUUID&) const = default;
    bool IsZero() const { return words[0] == 0 && words[1] == 0; }
};

/// Stands for this host wherever the directory expects a uuid: only the fourth byte is set, to 2.
inline constexpr PEXAUUID kThisHostUuid{{0x0000000002000000, 0}};

/// 8-4-4-4-12 lowercase hexadecimal digits.
std::string PexaUuidToText(const PEXAUUID& uuid);
/// Reads what PexaUuidToText writes, upper case too. False: the text is something else, and the uuid is untouched.
bool PexaUuidFromText(std::string_view text, PEXAUUID& uuid);
/// The same for callers who take a uuid less strictly: one digit is enough for a byte, and what follows is ignored.
bool ScanPexaUuid(std::string_view text, PEXAUUID& uuid);
