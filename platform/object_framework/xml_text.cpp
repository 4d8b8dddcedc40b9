#include "platform/object_framework/xml_text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>

#include "platform/runtime/string_util.h"

namespace Ardel {

using Welmo::StringUtil::IsXmlCharacter;
using Welmo::StringUtil::MeasureMultiByte;

namespace {

enum CharClass : std::uint8_t { Plain, Escaped, Forbidden, MultiByte };

constexpr std::array<CharClass, 256> MakeClasses() {
    std::array<CharClass, 256> classes{};
    for (std::size_t c = 0; c < 256; c++) classes[c] = c < 0x20 ? Forbidden : c < 0x80 ? Plain : MultiByte;
    classes['\t'] = classes['\n'] = Plain;
    classes['\r'] = classes['&'] = classes['<'] = classes['>'] = Escaped;
    return classes;
}
constexpr std::array<CharClass, 256> kClasses = MakeClasses();

constexpr CharClass ClassOf(char c) { return kClasses[static_cast<unsigned char>(c)]; }

const char* GetReference(char c) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        default:
            return "&#13;";  // XML readers turn a plain carriage return into a line feed
    }
}

/// Returns true if the text begins with a valid character reference, such as "lt;" or "#x20AC;". The text begins after
/// the "&" of the reference.
bool IsReference(std::string_view text) {
    constexpr std::size_t kMaxLength = 12;
    const std::size_t length = text.substr(0, kMaxLength).find(';');
    if (length == std::string_view::npos) return false;
    const std::string_view name = text.substr(0, length);
    if (!name.starts_with('#')) {
        return name == "amp" || name == "lt" || name == "gt" || name == "quot" || name == "apos";
    }
    const bool isHex = name.starts_with("#x");
    const std::string_view digits = name.substr(isHex ? 2 : 1);
    std::uint32_t code = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), code, isHex ? 16 : 10);
    return error == std::errc() && end == digits.data() + digits.size() && IsXmlCharacter(code);
}

/// Finds the CDATA sections and comments of a text. Inside them, "&" is an ordinary character.
class LiteralParts {
public:
    explicit LiteralParts(std::string_view text) : _text(text) {}

    /// Returns true if the position is inside a section or comment. Must be called with increasing positions.
    bool Contains(std::size_t position) {
        while (_end <= position) {
            _begin = std::min(_text.find("<!", _end), _text.size());
            const bool isSection = _text.substr(_begin).starts_with("<![");
            _end = _text.find(isSection ? "]]>" : "-->", _begin + 4);
        }
        return _begin < position;
    }

private:
    const std::string_view _text;
    std::size_t _begin = 0;
    std::size_t _end = 0;
};

/// Returns true if the next kSize characters are ASCII, and include no control character and none of kSpecial. The loop
/// has no branches, so the compiler can check many characters at once.
template <std::size_t kSize, char... kSpecial>
bool IsOrdinaryBlock(const char* text) {
    unsigned char found = 0;
    for (std::size_t i = 0; i < kSize; i++) {
        const char c = text[i];
        const bool isSpecial = ((c == kSpecial) | ...);
        found |= static_cast<unsigned char>(static_cast<unsigned char>(c - 0x20) >= 0x60) |
                 static_cast<unsigned char>(isSpecial);
    }
    return found == 0;
}

/// Calls `function` for the characters of the text, but skips blocks that contain only ordinary characters. `function`
/// gets the position of a character and returns its length in bytes, or 0 to stop. Returns false if `function` stopped.
template <std::size_t kSize, char... kSpecial, class Function>
bool Walk(std::string_view text, Function function) {
    std::size_t i = 0;
    while (i < text.size()) {
        if (text.size() - i >= kSize && IsOrdinaryBlock<kSize, kSpecial...>(text.data() + i)) {
            i += kSize;
            continue;
        }
        for (const std::size_t end = std::min(i + kSize, text.size()); i < end;) {
            const std::size_t length = function(i);
            if (length == 0) return false;
            i += length;
        }
    }
    return true;
}

}  // namespace

bool AppendXmlText(std::string& out, std::string_view text) {
    const std::size_t start = out.size();
    std::size_t written = 0;
    const bool isComplete = Walk<16, '&', '<', '>'>(text, [&](std::size_t i) -> std::size_t {
        switch (ClassOf(text[i])) {
            case Plain:
                return 1;
            case Escaped:
                out.append(text, written, i - written);
                out += GetReference(text[i]);
                written = i + 1;
                return 1;
            case MultiByte:
                return MeasureMultiByte(text.substr(i));
            default:
                return 0;
        }
    });
    if (!isComplete) {
        out.resize(start);
        return false;
    }
    out.append(text, written);
    return true;
}

bool IsXmlDocumentText(std::string_view text) {
    LiteralParts literals(text);
    return Walk<64, '&'>(text, [&](std::size_t i) -> std::size_t {
        if (text[i] == '&') return IsReference(text.substr(i + 1)) || literals.Contains(i) ? 1 : 0;
        switch (ClassOf(text[i])) {
            case MultiByte:
                return MeasureMultiByte(text.substr(i));
            case Forbidden:
                return 0;
            default:
                return 1;
        }
    });
}

}  // namespace Ardel
