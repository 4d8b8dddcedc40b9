/*
 * Parses whole numbers, measures UTF-8 characters that XML allows, and converts bytes to and from
 * Base64. Both Base64 directions rest on one alphabet, which the decoder uses through a reversed
 * table. Invalid input leads to an exception in the parser and the decoder, but to a length of 0
 * in MeasureMultiByte().
 */
#include "platform/runtime/string_util.h"

#include <array>
#include <charconv>

#include "platform/runtime/exception.h"

namespace Welmo::StringUtil {

namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Reverses the alphabet: 'A' gives 0, 'a' gives 26, and characters outside it give -1, including
// '='.
constexpr std::array<std::int8_t, 256> MakeValues() {
    std::array<std::int8_t, 256> values{};
    values.fill(-1);
    for (std::size_t i = 0; i < kAlphabet.size(); i++) {
        values[static_cast<unsigned char>(kAlphabet[i])] = static_cast<std::int8_t>(i);
    }
    return values;
}

}  // namespace

std::int64_t ParseInt(std::string_view text) {
    const std::string_view digits = text.starts_with('+') ? text.substr(1) : text;
    std::int64_t value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    // std::from_chars() accepts a minus but no plus, so the plus is removed first. Without the
    // last condition, "+-5" would pass as -5.
    if (error != std::errc() || end != digits.data() + digits.size() || digits.empty() || text.starts_with("+-")) {
        throw Exception("\"" + std::string(text) + "\" is not a whole number");
    }
    return value;
}

bool IsXmlCharacter(std::uint32_t code) {
    if (code < 0x20) return code == '\t' || code == '\n' || code == '\r';
    return code < 0xD800 || (code >= 0xE000 && code <= 0x10FFFF && code != 0xFFFE && code != 0xFFFF);
}

std::size_t MeasureMultiByte(std::string_view text) {
    const auto lead = static_cast<unsigned char>(text[0]);
    const std::size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    // Also rejects ASCII and continuation bytes, for which the line above gives 2.
    if (lead < 0xC0 || lead >= 0xF8 || text.size() < length) return 0;
    // Keeps the payload bits of the first byte. For E2 82 AC, the mask 0x0F leaves 2, and the loop
    // makes 0x82 and then 0x20AC.
    std::uint32_t code = lead & (0xFFU >> (length + 1));
    for (std::size_t i = 1; i < length; i++) {
        const auto next = static_cast<unsigned char>(text[i]);
        if ((next & 0xC0) != 0x80) return 0;
        code = code << 6 | (next & 0x3F);
    }
    // The smallest code for each length. C0 80 would give 0, which is below 0x80, so this overlong
    // form is rejected.
    constexpr std::uint32_t kShortest[] = {0, 0, 0x80, 0x800, 0x10000};
    return code >= kShortest[length] && IsXmlCharacter(code) ? length : 0;
}

std::string Base64Encode(std::string_view bytes) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        const std::size_t count = std::min<std::size_t>(3, bytes.size() - i);
        std::uint32_t group = 0;
        for (std::size_t k = 0; k < 3; k++)
            group = group << 8 | (k < count ? static_cast<unsigned char>(bytes[i + k]) : 0);
        // A group of `count` bytes needs count + 1 digits: the single byte "M" becomes "TQ==".
        for (std::size_t k = 0; k < 4; k++) text += k <= count ? kAlphabet[group >> (18 - 6 * k) & 63] : '=';
    }
    return text;
}

std::string Base64Decode(std::string_view text) {
    static constexpr std::array<std::int8_t, 256> kValues = MakeValues();
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    std::uint32_t group = 0;
    int digits = 0;
    int padding = 0;
    for (const char c : text) {
        if (c == ' ' || c == '\n' || c == '\r' || c == '\t') continue;
        const int value = c == '=' ? 0 : kValues[static_cast<unsigned char>(c)];
        // `padding` is never reset, so nothing but '=' and white space may follow the first '=',
        // even in later groups.
        if (value < 0 || (padding > 0 && c != '=')) throw Exception("The text is not valid Base64");
        if (c == '=') padding++;
        group = group << 6 | static_cast<std::uint32_t>(value);
        if (++digits < 4) continue;
        if (padding > 2) throw Exception("The text is not valid Base64");
        for (int k = 0; k < 3 - padding; k++) bytes += static_cast<char>(group >> (16 - 8 * k));
        group = 0;
        digits = 0;
    }
    if (digits != 0) throw Exception("The text is not valid Base64");
    return bytes;
}

}  // namespace Welmo::StringUtil
