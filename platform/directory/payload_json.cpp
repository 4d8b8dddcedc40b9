#include "platform/directory/payload_json.h"

#include <arpa/inet.h>

#include <boost/json.hpp>
#include <cstring>
#include <stdexcept>
#include <string>

#include "platform/directory/payload_codec.h"

namespace json = boost::json;

namespace {

std::string AddressToText(int family, const void* bytes) {
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(family, bytes, text, sizeof text);
}

std::string BytesToText(const QuilmRawBytes& bytes) {
    constexpr const char* kDigits = "0123456789abcdef";
    std::string text;
    for (uint32_t i = 0; i < bytes.length; ++i) text += {kDigits[bytes.bytes[i] >> 4], kDigits[bytes.bytes[i] & 15]};
    return text;
}

json::value FieldToJson(QuilmFieldKind kind, const uint8_t* field) {
    const auto as = [&]<class T>(T*) -> const T& { return *reinterpret_cast<const T*>(field); };
#define AS(type) as(static_cast<type*>(nullptr))
    switch (kind) {
        case QuilmFieldKind::Uint64:
            return AS(uint64_t);
        case QuilmFieldKind::Uint32:
            return AS(uint32_t);
        case QuilmFieldKind::Int64:
            return AS(int64_t);
        case QuilmFieldKind::Boolean:
            return AS(uint8_t) != 0;
        case QuilmFieldKind::Uuid:
            return json::string(PexaUuidToText(AS(PEXAUUID)));
        case QuilmFieldKind::Ipv4Address:
            return json::string(AddressToText(AF_INET, field));
        case QuilmFieldKind::Ipv6Address:
            return json::string(AddressToText(AF_INET6, field));
        case QuilmFieldKind::RawBytes:
            return json::string(BytesToText(AS(QuilmRawBytes)));
        case QuilmFieldKind::Text:
        case QuilmFieldKind::LongText: {
            const char* text = AS(char*);
            return text != nullptr ? json::value(text) : json::value(nullptr);
        }
        case QuilmFieldKind::Uint64Pair:
            return {AS(QuilmUint64Pair).values[0], AS(QuilmUint64Pair).values[1]};
        case QuilmFieldKind::Uint32Pair:
            return {AS(QuilmUint32Pair).values[0], AS(QuilmUint32Pair).values[1]};
        case QuilmFieldKind::UuidList: {
            json::array items;
            const auto& list = AS(QuilmUuidList);
            for (uint32_t i = 0; i < list.count; ++i) items.push_back(json::string(PexaUuidToText(list.uuids[i])));
            return items;
        }
        case QuilmFieldKind::IpAddressList: {
            json::array items;
            const auto& list = AS(QuilmIpAddressList);
            for (uint32_t i = 0; i < list.count; ++i) {
                items.push_back(json::string(AddressToText(AF_INET6, &list.addresses[i])));
            }
            return items;
        }
        case QuilmFieldKind::Sequence:
            break;
    }
#undef AS
    return nullptr;
}

/// Puts the value into the record; what it allocates belongs to the record.
void JsonToField(const json::value& value, QuilmFieldKind kind, uint8_t* field) {
    const auto store = [&](const auto& item) { std::memcpy(field, &item, sizeof item); };
    switch (kind) {
        case QuilmFieldKind::Uint64:
            return store(json::value_to<uint64_t>(value));
        case QuilmFieldKind::Uint32:
            return store(json::value_to<uint32_t>(value));
        case QuilmFieldKind::Int64:
            return store(json::value_to<int64_t>(value));
        case QuilmFieldKind::Boolean:
            return store(static_cast<uint8_t>(value.as_bool()));
        case QuilmFieldKind::Uuid: {
            PEXAUUID uuid{};
            if (!PexaUuidFromText(value.as_string(), uuid)) throw std::runtime_error("malformed uuid");
            return store(uuid);
        }
        case QuilmFieldKind::Text:
        case QuilmFieldKind::LongText: {
            const json::string& text = value.as_string();
            auto* copy = static_cast<char*>(exprDefaultAlloc.alloc(exprDefaultAlloc.context, text.size() + 1));
            std::memcpy(copy, text.c_str(), text.size() + 1);
            char* old = nullptr;
            std::memcpy(&old, field, sizeof old);
            if (old != nullptr) exprDefaultAlloc.free(exprDefaultAlloc.context, old);
            return store(copy);
        }
        default:
            throw std::runtime_error("a field of this kind can't be set");
    }
}

/// A record in memory, zeroed or read from its payload.
class AnyRecord {
public:
    AnyRecord(std::string_view name, const std::vector<uint8_t>& payload) : _schema(FindPayloadSchema(name)) {
        if (_schema == nullptr || _schema->fields == nullptr) {
            _schema = nullptr;
            return;
        }
        uint64_t size = 0;
        for (const auto* field = _schema->fields; field->name != nullptr; ++field) {
            size = std::max({size, field->valueOffset, field->presentOffset});
        }
        constexpr size_t kRoomBehindLast = 512;  // more than any field takes
        _memory.resize((size + kRoomBehindLast) / sizeof(uint64_t));
        if (payload.empty()) return;
        if (ExprMsh_UmshSingleStructure(&exprDefaultAlloc, _schema->fields, payload.data(),
                                        static_cast<uint32_t>(payload.size()), _schema->name, Data()) != KELM_OK) {
            _schema = nullptr;
        }
    }
    ~AnyRecord() {
        if (_schema != nullptr) ExprMsh_DeallocStructure(&exprDefaultAlloc, _schema->fields, Data());
    }
    AnyRecord(const AnyRecord&) = delete;
    AnyRecord& operator=(const AnyRecord&) = delete;

    /// Null: there is no such record, or the payload isn't one.
    const QuilmPayloadSchemaRow* Schema() const { return _schema; }
    uint8_t* Data() { return reinterpret_cast<uint8_t*>(_memory.data()); }

private:
    const QuilmPayloadSchemaRow* _schema;
    std::vector<uint64_t> _memory;
};

}  // namespace

json::object PayloadToJson(std::string_view record, const std::vector<uint8_t>& payload) {
    json::object fields;
    AnyRecord read(record, payload);
    if (read.Schema() == nullptr || payload.empty()) return fields;
    for (const auto* field = read.Schema()->fields; field->name != nullptr; ++field) {
        fields[field->name] = FieldToJson(field->kind, read.Data() + field->valueOffset);
    }
    return fields;
}

std::vector<uint8_t> ChangePayload(std::string_view record, const std::vector<uint8_t>& payload,
                                   const json::object& fields) {
    AnyRecord changed(record, payload);
    if (changed.Schema() == nullptr) {
        if (fields.empty()) return payload;
        throw std::runtime_error("The payload has no fields");
    }
    for (const auto& [name, value] : fields) {
        const auto* field = changed.Schema()->fields;
        while (field->name != nullptr && name != field->name) ++field;
        if (field->name == nullptr) throw std::runtime_error("There is no field " + std::string(name));
        JsonToField(value, field->kind, changed.Data() + field->valueOffset);
    }
    uint32_t length = 0;
    ExprMsh_MshSingleStructure(changed.Schema()->fields, changed.Schema()->name, changed.Data(), &length, nullptr);
    std::vector<uint8_t> bytes(length);
    ExprMsh_MshSingleStructure(changed.Schema()->fields, changed.Schema()->name, changed.Data(), &length, bytes.data());
    return bytes;
}
