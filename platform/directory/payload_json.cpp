/*
 * Translates between encoded payloads and JSON. Reading lets AppendPayloadText write the payload
 * as JSON text and parses that. Changing decodes the payload into a PayloadRecord, overwrites
 * single fields in its memory and encodes the whole record again. The schema's field descriptors
 * tell where each field lies and which JSON type it accepts.
 */
#include "platform/directory/payload_json.h"

#include <boost/json.hpp>
#include <cstring>
#include <stdexcept>
#include <string>

#include "platform/directory/object_configuration.h"
#include "platform/directory/payload_record.h"
#include "platform/directory/payload_text.h"

namespace json = boost::json;

namespace {

/// Stores a JSON value in a field of a record. The record owns the memory that is allocated for texts.
void JsonToField(const json::value& value, QuilmFieldKind kind, uint8_t* field) {
    // Copies as many bytes as the item has, so each case must first convert the value to exactly
    // the type of the field. A conversion that throws leaves the field as it was.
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
            // Must come from exprDefaultAlloc, because the destructor of PayloadRecord frees it
            // there. The extra byte is for the terminator, so "hi" takes 3 bytes.
            auto* copy = static_cast<char*>(exprDefaultAlloc.alloc(exprDefaultAlloc.context, text.size() + 1));
            std::memcpy(copy, text.c_str(), text.size() + 1);
            char* old = nullptr;
            // The field holds the only pointer to the old text, which would leak if it were
            // overwritten first.
            std::memcpy(&old, field, sizeof old);
            if (old != nullptr) exprDefaultAlloc.free(exprDefaultAlloc.context, old);
            return store(copy);
        }
        default:
            throw std::runtime_error("a field of this kind can't be set");
    }
}

}  // namespace

json::object PayloadToJson(std::string_view record, const std::vector<uint8_t>& payload) {
    std::string text;
    if (AppendPayloadText(text, record, payload.data(), static_cast<uint32_t>(payload.size())) != KELM_OK) return {};
    json::parse_options options;
    // The parser's default limit of 32 levels could be too low for nested content.
    options.max_depth = 4 * PexaDobmNode::kMaxDepth;
    json::value content = json::parse(text, {}, options);
    return content.is_object() ? content.as_object() : json::object{{"content", content}};
}

std::vector<uint8_t> ChangePayload(std::string_view record, const std::vector<uint8_t>& payload,
                                   const json::object& fields) {
    const QuilmPayloadSchemaRow* schema = FindPayloadSchema(record);
    if (schema == nullptr || schema->fields == nullptr) {
        if (fields.empty()) return payload;
        throw std::runtime_error("The payload has no fields");
    }
    // Starts zeroed, so an empty payload needs no decoding.
    PayloadRecord changed(schema->fields);
    if (!payload.empty() &&
        changed.Read(payload.data(), static_cast<uint32_t>(payload.size()), schema->name) != KELM_OK)
        throw std::runtime_error("The payload is damaged");
    // Changes only affect the local record, so an exception halfway leaves the caller's payload
    // untouched.
    for (const auto& [name, value] : fields) {
        const auto* field = schema->fields;
        while (field->name != nullptr && name != field->name) ++field;
        if (field->name == nullptr) throw std::runtime_error("There is no field " + std::string(name));
        JsonToField(value, field->kind, changed.Data() + field->valueOffset);
    }
    return MakePayload(schema->fields, schema->name, changed.Data());
}
