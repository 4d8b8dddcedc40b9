#include "platform/directory/payload_text.h"

#include <arpa/inet.h>

#include <charconv>
#include <cstring>

#include "platform/directory/expression.h"
#include "platform/directory/object_configuration.h"
#include "platform/directory/payload_record.h"
#include "platform/runtime/string_util.h"

namespace {

constexpr const char* kDigits = "0123456789abcdef";

/// Appends JSON to a text, and inserts the necessary commas.
class JsonLine {
public:
    explicit JsonLine(std::string& text) : _text(text), _start(text.size()) {}

    void Open(char bracket) { Plain({&bracket, 1}); }
    void Close(char bracket) { _text += bracket; }
    void Name(std::string_view name) {
        Text(name);
        _text += ':';
    }
    void Plain(std::string_view value) {
        // A comma is needed unless the previous character begins an object, an array or a value.
        if (_text.size() > _start && std::strchr("{[:", _text.back()) == nullptr) _text += ',';
        _text += value;
    }
    template <class T>
    void Number(T number) {
        char digits[20];
        Plain({digits, std::to_chars(digits, digits + sizeof digits, number).ptr});
    }

    void Text(std::string_view value) {
        Plain("\"");
        size_t written = 0;
        for (size_t i = 0; i < value.size();) {
            const auto byte = static_cast<unsigned char>(value[i]);
            const size_t length = byte < 0x80 ? 1 : Welmo::StringUtil::MeasureMultiByte(value.substr(i));
            if (byte >= ' ' && byte != '"' && byte != '\\' && length > 0) {
                i += length;
                continue;
            }
            _text += value.substr(written, i - written);
            if (length == 0)
                _text += "\\ufffd";
            else if (byte < ' ')
                (_text += "\\u00") += {kDigits[byte >> 4], kDigits[byte & 15]};
            else
                (_text += '\\') += value[i];
            written = ++i;
        }
        _text += value.substr(written);
        _text += '"';
    }

private:
    std::string& _text;
    const size_t _start;
};

template <class T>
const T& As(const uint8_t* value) {
    return *reinterpret_cast<const T*>(value);
}

template <class T, class Function>
void AppendList(JsonLine& line, const T* items, uint32_t count, Function append) {
    line.Open('[');
    for (uint32_t i = 0; i < count; ++i) append(items[i]);
    line.Close(']');
}

void AppendBytes(JsonLine& line, const QuilmRawBytes& bytes) {
    std::string text;
    for (uint32_t i = 0; i < bytes.length; ++i) text += {kDigits[bytes.bytes[i] >> 4], kDigits[bytes.bytes[i] & 15]};
    line.Text(text);
}

void AppendAddress(JsonLine& line, int family, const void* bytes) {
    char text[INET6_ADDRSTRLEN];
    line.Text(inet_ntop(family, bytes, text, sizeof text));
}

void AppendFields(JsonLine& line, const QuilmFieldDescriptor* fields, const uint8_t* record);

void AppendValue(JsonLine& line, QuilmFieldKind kind, const uint8_t* value) {
    const auto appendNumber = [&](auto number) { line.Number(number); };
    const auto appendUuid = [&](const PEXAUUID& uuid) { line.Text(PexaUuidToText(uuid)); };
    switch (kind) {
        case QuilmFieldKind::Uint64:
            return line.Number(As<uint64_t>(value));
        case QuilmFieldKind::Uint32:
            return line.Number(As<uint32_t>(value));
        case QuilmFieldKind::Int64:
            return line.Number(As<int64_t>(value));
        case QuilmFieldKind::Boolean:
            return line.Plain(As<uint8_t>(value) != 0 ? "true" : "false");
        case QuilmFieldKind::Uuid:
            return appendUuid(As<PEXAUUID>(value));
        case QuilmFieldKind::Ipv4Address:
            return AppendAddress(line, AF_INET, value);
        case QuilmFieldKind::Ipv6Address:
            return AppendAddress(line, AF_INET6, value);
        case QuilmFieldKind::RawBytes:
            return AppendBytes(line, As<QuilmRawBytes>(value));
        case QuilmFieldKind::Text:
        case QuilmFieldKind::LongText: {
            const char* text = As<const char*>(value);
            return text != nullptr ? line.Text(text) : line.Plain("null");
        }
        case QuilmFieldKind::Uint64Pair:
            return AppendList(line, As<QuilmUint64Pair>(value).values, 2, appendNumber);
        case QuilmFieldKind::Uint32Pair:
            return AppendList(line, As<QuilmUint32Pair>(value).values, 2, appendNumber);
        case QuilmFieldKind::UuidList:
            return AppendList(line, As<QuilmUuidList>(value).uuids, As<QuilmUuidList>(value).count, appendUuid);
        case QuilmFieldKind::IpAddressList: {
            const auto& list = As<QuilmIpAddressList>(value);
            return AppendList(line, list.addresses, list.count,
                              [&](const QuilmIpv6Address& address) { AppendAddress(line, AF_INET6, &address); });
        }
        case QuilmFieldKind::Sequence: {
            const auto& sequence = As<QuilmSlackSpaceResyncBytes>(value);
            return AppendList(line, sequence.entries, sequence.numEntries, [&](const auto& entry) {
                line.Open('{');
                AppendFields(line, PayloadSchema<SlackSpaceResyncBytesPerIntent>::kFields,
                             reinterpret_cast<const uint8_t*>(&entry));
                line.Close('}');
            });
        }
    }
}

void AppendFields(JsonLine& line, const QuilmFieldDescriptor* fields, const uint8_t* record) {
    for (const auto* field = fields; field->name != nullptr; ++field) {
        if (!IsPresent(*field, record)) continue;
        // In the schema, the list and its length have the same name, "numEntries". Print the list as "entries" instead.
        line.Name(field->kind == QuilmFieldKind::Sequence ? "entries" : field->name);
        AppendValue(line, field->kind, record + field->valueOffset);
    }
}

// Appends a node and, recursively, its children. The recursion is never deeper than PexaDobmNode::kMaxDepth.
void AppendNode(JsonLine& line, const PexaDobmNode& node) {
    line.Open('{');
    AppendFields(line, PayloadSchema<PexaDobmNodeAttributes>::kFields,
                 reinterpret_cast<const uint8_t*>(static_cast<const PexaDobmNodeAttributes*>(&node)));
    line.Name("children");
    line.Open('[');
    for (const auto* child = node.firstChild; child != nullptr; child = child->nextSibling) AppendNode(line, *child);
    line.Close(']');
    line.Close('}');
}

QuilmFieldKind KindOfAttribute(std::string_view name) {
    for (const auto* attribute :
         {PayloadSchema<PexaConfigurationPolicy>::kFields, PayloadSchema<PexaConfigurationPolicyState>::kFields}) {
        for (; attribute->name != nullptr; ++attribute)
            if (name == attribute->name) return attribute->kind;
    }
    return QuilmFieldKind::Uint64;
}

/// Appends the next element of a payload without a known record type. `attribute` is the name of the attribute that has
/// this value, if there is one. It only decides how ambiguous values are shown: large integers and empty lists. Returns
/// false if the element is damaged, or nested too deeply for JSON parsers.
bool AppendElement(JsonLine& line, ExpressionReader& reader, std::string_view attribute = {}, int depth = 0) {
    constexpr int kMaxDepth = 64;
    uint64_t number = 0;
    PEXAUUID uuid{};
    std::string_view text;
    uint32_t count = 0;
    if (reader.AtEnd() || depth > kMaxDepth) return false;
    switch (reader.Next()) {
        case ExpressionKind::Integer:
            if (!reader.Integer(number)) return false;
            if (number > INT64_MAX && KindOfAttribute(attribute) == QuilmFieldKind::Int64)
                line.Number(static_cast<int64_t>(number));
            else
                line.Number(number);
            return true;
        case ExpressionKind::Uuid:
            if (!reader.Uuid(uuid)) return false;
            line.Text(PexaUuidToText(uuid));
            return true;
        case ExpressionKind::Text:
            if (!reader.Text(text)) return false;
            line.Text(text);
            return true;
        case ExpressionKind::List:
            if (!reader.List(count)) return false;
            if (count == 0 && KindOfAttribute(attribute) == QuilmFieldKind::Text) {
                line.Plain("null");
                return true;
            }
            line.Open('[');
            for (; count > 0; --count)
                if (!AppendElement(line, reader, {}, depth + 1)) return false;
            line.Close(']');
            return true;
    }
    return false;
}

bool AppendAttributes(JsonLine& line, ExpressionReader& reader) {
    uint32_t count = 0;
    if (!reader.List(count)) return false;
    line.Open('{');
    for (; count > 0; --count) {
        uint32_t parts = 0;
        std::string_view name;
        if (!reader.List(parts) || parts != 2 || !reader.Text(name)) return false;
        line.Name(name);
        if (!AppendElement(line, reader, name)) return false;
    }
    line.Close('}');
    return true;
}

KELM_ReturnStatus AppendRecord(JsonLine& line, const QuilmPayloadSchemaRow& schema, const void* payload,
                               uint32_t length) {
    PayloadRecord record(schema.fields);
    if (const KELM_ReturnStatus status = record.Read(payload, length, schema.name)) return status;
    line.Open('{');
    AppendFields(line, schema.fields, record.Data());
    line.Close('}');
    return KELM_OK;
}

KELM_ReturnStatus AppendConfiguration(JsonLine& line, const void* payload, uint32_t length) {
    PexaDobmNode* root = nullptr;
    if (const auto status = PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, payload, length, &root)) return status;
    AppendNode(line, *root);
    PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root);
    return KELM_OK;
}

}  // namespace

KELM_ReturnStatus AppendPayloadText(std::string& text, std::string_view record, const void* payload, uint32_t length) {
    JsonLine line(text);
    if (record == "DobmStyle") return AppendConfiguration(line, payload, length);
    const bool isAttributeList = record == "KeyValueListStyle";
    const QuilmPayloadSchemaRow* schema = isAttributeList ? nullptr : FindPayloadSchema(record);
    if (schema != nullptr) return AppendRecord(line, *schema, payload, length);

    ExpressionReader reader(payload, length);
    const size_t before = text.size();
    const bool good = isAttributeList ? AppendAttributes(line, reader) : AppendElement(line, reader);
    if (good && reader.AtEnd()) return KELM_OK;
    text.resize(before);
    return KELM_BAD_PARAM;
}

KELM_ReturnStatus PexaExprConv_BinToText(const void* payload, uint32_t length, int, char* text, uint32_t* size,
                                         const QuilmPayloadSchemaRow*, const char* record, int) {
    std::string line;
    line.reserve(2 * size_t{length});
    if (const KELM_ReturnStatus status = AppendPayloadText(line, record, payload, length)) return status;
    return CopyToBuffer(line.c_str(), line.size() + 1, size, text);
}
