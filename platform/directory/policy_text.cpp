#include "platform/directory/policy_text.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <string>

#include "platform/directory/expression.h"
#include "platform/directory/payload_record.h"
#include "platform/runtime/exception.h"

namespace {

using Schema = PayloadSchema<PexaConfigurationPolicy>;

class PolicyReader {
public:
    explicit PolicyReader(std::string_view text) : _text(text) {}

    std::vector<uint8_t> Read() {
        Expect('(');
        while (!Take(')')) ReadAttribute();
        SkipSpace();
        if (_next != _text.size()) Refuse();
        return ExpressionWriter().List(static_cast<uint32_t>(_seen.size())).Elements(_attributes.Bytes()).Bytes();
    }

private:
    [[noreturn]] void Refuse() const {
        std::string message = "The policy is malformed at character " + std::to_string(_next + 1);
        if (_attribute != nullptr) message += std::string(", in ") + _attribute->name;
        throw Welmo::Exception(message);
    }

    void SkipSpace() { _next = std::min(_text.find_first_not_of(" \t\r\n", _next), _text.size()); }
    bool Take(std::string_view token) {
        SkipSpace();
        if (!_text.substr(_next).starts_with(token)) return false;
        _next += token.size();
        return true;
    }
    bool Take(char token) { return Take(std::string_view(&token, 1)); }
    template <class Token>
    void Expect(Token token) {
        if (!Take(token)) Refuse();
    }

    void ReadAttribute() {
        Expect('(');
        const std::string name = ReadText();
        const auto* attribute = Schema::kFields;
        while (attribute->name != nullptr && name != attribute->name) ++attribute;
        if (attribute->name == nullptr) throw Welmo::Exception("Policies have no attribute \"" + name + '"');
        if (std::ranges::find(_seen, attribute) != _seen.end())
            throw Welmo::Exception("The policy has the attribute " + name + " twice");
        _seen.push_back(attribute);
        _attribute = attribute;
        _attributes.List(2).Text(name);
        ReadValue(attribute->kind);
        Expect(')');
        _attribute = nullptr;
    }

    void ReadValue(QuilmFieldKind kind) {
        switch (kind) {
            case QuilmFieldKind::Uint32:
                return ReadNumber<uint32_t>("i");
            case QuilmFieldKind::Uint64:
                return ReadNumber<uint64_t>("l");
            case QuilmFieldKind::Int64:
                return ReadNumber<int64_t>("l+");
            case QuilmFieldKind::Uint32Pair:
                return ReadPair(QuilmFieldKind::Uint32);
            case QuilmFieldKind::Uint64Pair:
                return ReadPair(QuilmFieldKind::Uint64);
            case QuilmFieldKind::Text:
                _attributes.Text(ReadText());
                return;
            case QuilmFieldKind::Uuid:
                _attributes.Uuid(ReadUuid());
                return;
            case QuilmFieldKind::UuidList: {
                ExpressionWriter uuids;
                uint32_t count = 0;
                for (Expect('('); !Take(')'); ++count) uuids.Uuid(ReadUuid());
                _attributes.List(count).Elements(uuids.Bytes());
                return;
            }
            default:
                Refuse();
        }
    }

    template <class T>
    void ReadNumber(std::string_view letter) {
        Expect(letter);
        T number{};
        const char* end = _text.data() + _text.size();
        const auto [next, error] = std::from_chars(_text.data() + _next, end, number);
        if (error != std::errc()) Refuse();
        _next = static_cast<size_t>(next - _text.data());
        _attributes.Integer(static_cast<uint64_t>(number));
    }

    void ReadPair(QuilmFieldKind half) {
        _attributes.List(2);
        Expect('(');
        ReadValue(half);
        ReadValue(half);
        Expect(')');
    }

    std::string ReadText() {
        std::string text;
        for (Expect('"'); _next < _text.size() && _text[_next] != '"'; ++_next) {
            if (_text[_next] == '\\') {
                ++_next;
                if (_next == _text.size() || (_text[_next] != '"' && _text[_next] != '\\')) Refuse();
            }
            if (_text[_next] == '\0') Refuse();
            text += _text[_next];
        }
        Expect('"');
        return text;
    }

    PEXAUUID ReadUuid() {
        PEXAUUID uuid{};
        if (!PexaUuidFromText(ReadText(), uuid)) Refuse();
        return uuid;
    }

    const std::string_view _text;
    size_t _next = 0;
    const QuilmFieldDescriptor* _attribute = nullptr;  // the attribute whose value is being read
    std::vector<const QuilmFieldDescriptor*> _seen;
    ExpressionWriter _attributes;
};

template <class T>
T Load(const uint8_t* value) {
    T result;
    std::memcpy(&result, value, sizeof result);
    return result;
}

std::string Quote(std::string_view content) {
    std::string text = "\"";
    for (const char character : content) {
        if (character == '"' || character == '\\') text += '\\';
        text += character;
    }
    return text + '"';
}

std::string ValueToText(QuilmFieldKind kind, const uint8_t* value) {
    const auto pair = [&](QuilmFieldKind half, size_t size) {
        return '(' + ValueToText(half, value) + ' ' + ValueToText(half, value + size) + ')';
    };
    switch (kind) {
        case QuilmFieldKind::Uint32:
            return 'i' + std::to_string(Load<uint32_t>(value));
        case QuilmFieldKind::Uint64:
            return 'l' + std::to_string(Load<uint64_t>(value));
        case QuilmFieldKind::Int64:
            return "l+" + std::to_string(Load<int64_t>(value));
        case QuilmFieldKind::Uint32Pair:
            return pair(QuilmFieldKind::Uint32, sizeof(uint32_t));
        case QuilmFieldKind::Uint64Pair:
            return pair(QuilmFieldKind::Uint64, sizeof(uint64_t));
        case QuilmFieldKind::Uuid:
            return Quote(PexaUuidToText(Load<PEXAUUID>(value)));
        case QuilmFieldKind::UuidList: {
            const auto list = Load<QuilmUuidList>(value);
            std::string text = "(";
            for (uint32_t i = 0; i < list.count; ++i) text += (i > 0 ? " " : "") + Quote(PexaUuidToText(list.uuids[i]));
            return text + ')';
        }
        default: {
            const char* text = Load<const char*>(value);
            return Quote(text != nullptr ? text : "");
        }
    }
}

}  // namespace

std::vector<uint8_t> PolicyFromText(std::string_view text) { return PolicyReader(text).Read(); }

KELM_ReturnStatus PEXA_GAVROToPexaPolicy(const char* text, void* policy, uint32_t* length) {
    std::vector<uint8_t> bytes;
    try {
        bytes = PolicyFromText(text);
    } catch (const Welmo::Exception&) {
        return KELM_BAD_PARAM;
    }
    return CopyToBuffer(bytes.data(), bytes.size(), length, policy);
}

KELM_ReturnStatus PEXA_PexaExpressionToGavro(const void* policy, uint32_t length, char** text) {
    PayloadRecord record(Schema::kFields);
    if (const KELM_ReturnStatus status = record.Read(policy, length, Schema::kName)) return status;
    std::string attributes;
    for (const auto* attribute = Schema::kFields; attribute->name != nullptr; ++attribute) {
        if (!IsPresent(*attribute, record.Data())) continue;
        if (!attributes.empty()) attributes += ' ';
        attributes += '(' + Quote(attribute->name) + ' ' +
                      ValueToText(attribute->kind, record.Data() + attribute->valueOffset) + ')';
    }
    *text = strdup(('(' + attributes + ')').c_str());
    return *text != nullptr ? KELM_OK : KELM_NO_MEMORY;
}
