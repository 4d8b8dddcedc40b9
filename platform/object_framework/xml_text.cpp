#include "platform/object_framework/xml_text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>

namespace Ardel {

namespace {

enum CharClass : std::uint8_t { Plain, Escaped, Forbidden, MultiByte };

constexpr std::array<CharClass, 256> MakeClasses() {
    std::array<CharClass, 256> classes{};
    for (int c = 0; c < 256; c++) classes[c] = c < 0x20 ? Forbidden : c < 0x80 ? Plain : MultiByte;
    classes['\t'] = classes['\n'] = Plain;
    classes['\r'] = classes['&'] = classes['<'] = classes['>'] = Escaped;
    return classes;
}
constexpr std::array<CharClass, 256> kClasses = MakeClasses();

constexpr CharClass ClassOf(char c) { return kClasses[static_cast<unsigned char>(c)]; }

bool IsXmlCharacter(std::uint32_t code) {
    if (code < 0x20) return code == '\t' || code == '\n' || code == '\r';
    return code < 0xD800 || (code >= 0xE000 && code <= 0x10FFFF && code != 0xFFFE && code != 0xFFFF);
}

/// The length of the character at the start of the text, which is not empty; 0 when it is malformed or forbidden.
std::size_t MeasureMultiByte(std::string_view text) {
    const auto lead = static_cast<unsigned char>(text[0]);
    const std::size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    if (lead < 0xC0 || lead >= 0xF8 || text.size() < length) return 0;
    std::uint32_t code = lead & (0xFFU >> (length + 1));
    for (std::size_t i = 1; i < length; i++) {
        const auto next = static_cast<unsigned char>(text[i]);
        if ((next & 0xC0) != 0x80) return 0;
        code = code << 6 | (next & 0x3F);
    }
    constexpr std::uint32_t kShortest[] = {0, 0, 0x80, 0x800, 0x10000};
    return code >= kShortest[length] && IsXmlCharacter(code) ? length : 0;
}

const char* GetReference(char c) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        default:
            return "&#13;";  // a bare one would be read as the end of a line
    }
}

/// A block of ASCII without control characters and references; wide enough for the compiler to look at it all at once.
constexpr std::size_t kBlock = 64;
bool IsPlainBlock(const char* text) {
    unsigned char found = 0;
    for (std::size_t i = 0; i < kBlock; i++) {
        const auto c = static_cast<unsigned char>(text[i]);
        found |= static_cast<unsigned char>(static_cast<unsigned char>(c - 0x20) >= 0x60 || c == '&');
    }
    return found == 0;
}

/// True for a reference, given from behind its "&", that stands for one character.
bool IsReference(std::string_view text) {
    const std::string_view name = text.substr(0, text.substr(0, 12).find(';'));
    if (name.size() >= text.size() || name.size() >= 12) return false;
    if (!name.starts_with('#')) {
        return name == "amp" || name == "lt" || name == "gt" || name == "quot" || name == "apos";
    }
    const bool isHex = name.starts_with("#x");
    const std::string_view digits = name.substr(isHex ? 2 : 1);
    std::uint32_t code = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), code, isHex ? 16 : 10);
    return error == std::errc() && end == digits.data() + digits.size() && IsXmlCharacter(code);
}

}  // namespace

bool AppendXmlText(std::string& out, std::string_view text) {
    const std::size_t start = out.size();
    std::size_t written = 0;
    std::size_t i = 0;
    while (i < text.size()) {
        switch (ClassOf(text[i])) {
            case Plain:
                i++;
                break;
            case Escaped:
                out.append(text, written, i - written);
                out += GetReference(text[i]);
                written = ++i;
                break;
            case MultiByte:
                if (const std::size_t length = MeasureMultiByte(text.substr(i))) {
                    i += length;
                    break;
                }
                [[fallthrough]];
            case Forbidden:
                out.resize(start);
                return false;
        }
    }
    out.append(text, written);
    return true;
}

bool IsXmlDocumentText(std::string_view text) {
    std::size_t i = 0;
    while (i < text.size()) {
        if (text.size() - i >= kBlock && IsPlainBlock(text.data() + i)) {
            i += kBlock;
            continue;
        }
        for (const std::size_t end = std::min(i + kBlock, text.size()); i < end;) {
            std::size_t length = 1;
            if (text[i] == '&') {
                if (!IsReference(text.substr(i + 1))) return false;
            } else if (ClassOf(text[i]) == MultiByte) {
                length = MeasureMultiByte(text.substr(i));
                if (length == 0) return false;
            } else if (ClassOf(text[i]) == Forbidden) {
                return false;
            }
            i += length;
        }
    }
    return true;
}

}  // namespace Ardel
