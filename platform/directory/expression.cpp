#include "platform/directory/expression.h"

#include <cstdarg>
#include <cstring>

namespace {

constexpr size_t kMinElementSize = 2;  // the kind and at least one byte

KELM_ReturnStatus ReadElements(ExpressionReader& reader, PexaExprArg* elements, uint32_t& count) {
    uint32_t found = 0;
    if (!reader.List(found)) return KELM_BAD_PARAM;
    for (uint32_t i = 0; i < found; ++i) {
        const uint8_t* start = reader.Position();
        if (!reader.Skip()) return KELM_BAD_PARAM;
        if (i < count) elements[i] = {start, static_cast<uint32_t>(reader.Position() - start)};
    }
    if (!reader.AtEnd()) return KELM_BAD_PARAM;
    count = found;
    return KELM_OK;
}

KELM_ReturnStatus ReadWholeUuid(ExpressionReader& reader, PEXAUUID& uuid) {
    PEXAUUID found;
    if (!reader.Uuid(found) || !reader.AtEnd()) return KELM_BAD_PARAM;
    uuid = found;
    return KELM_OK;
}

}  // namespace

void ExpressionWriter::Start(ExpressionKind kind, uint64_t number) {
    _bytes.push_back(static_cast<uint8_t>(kind));
    for (; number >= 0x80; number >>= 7) _bytes.push_back(static_cast<uint8_t>(number | 0x80));
    _bytes.push_back(static_cast<uint8_t>(number));
}

ExpressionWriter& ExpressionWriter::Integer(uint64_t value) {
    Start(ExpressionKind::Integer, value);
    return *this;
}

ExpressionWriter& ExpressionWriter::Uuid(const PEXAUUID& uuid) {
    _bytes.push_back(static_cast<uint8_t>(ExpressionKind::Uuid));
    const auto* bytes = reinterpret_cast<const uint8_t*>(&uuid);
    _bytes.insert(_bytes.end(), bytes, bytes + sizeof uuid);
    return *this;
}

ExpressionWriter& ExpressionWriter::Text(std::string_view text) {
    Start(ExpressionKind::Text, text.size());
    _bytes.insert(_bytes.end(), text.begin(), text.end());
    return *this;
}

ExpressionWriter& ExpressionWriter::List(uint32_t count) {
    Start(ExpressionKind::List, count);
    return *this;
}

ExpressionWriter& ExpressionWriter::Elements(const std::vector<uint8_t>& bytes) {
    _bytes.insert(_bytes.end(), bytes.begin(), bytes.end());
    return *this;
}

bool ExpressionReader::Start(ExpressionKind kind, uint64_t& number) {
    if (Left() < kMinElementSize || Next() != kind) return false;
    const uint8_t* next = _next + 1;
    number = 0;
    for (unsigned shift = 0; next != _end; shift += 7) {
        const uint64_t part = *next & 0x7f;
        if (shift == 63 && part > 1) return false;
        number |= part << shift;
        if ((*next++ & 0x80) == 0) {
            _next = next;
            return true;
        }
        if (shift == 63) return false;
    }
    return false;
}

bool ExpressionReader::Integer(uint64_t& value) { return Start(ExpressionKind::Integer, value); }

bool ExpressionReader::Uuid(PEXAUUID& uuid) {
    if (Left() < 1 + sizeof uuid || Next() != ExpressionKind::Uuid) return false;
    std::memcpy(&uuid, _next + 1, sizeof uuid);
    _next += 1 + sizeof uuid;
    return true;
}

bool ExpressionReader::Text(std::string_view& text) {
    uint64_t length = 0;
    if (!Start(ExpressionKind::Text, length) || length > Left()) return false;
    text = {reinterpret_cast<const char*>(_next), static_cast<size_t>(length)};
    _next += length;
    return true;
}

bool ExpressionReader::List(uint32_t& count) {
    uint64_t number = 0;
    if (!Start(ExpressionKind::List, number) || number > Left() / kMinElementSize || number > UINT32_MAX) return false;
    count = static_cast<uint32_t>(number);
    return true;
}

bool ExpressionReader::SkipIfAbsent() {
    if (Left() < kMinElementSize || Next() != ExpressionKind::List || _next[1] != 0) return false;
    _next += kMinElementSize;
    return true;
}

bool ExpressionReader::Skip() {
    for (uint64_t elements = 1; elements > 0; --elements) {
        uint64_t integer;
        PEXAUUID uuid;
        std::string_view text;
        uint32_t count = 0;
        if (AtEnd()) return false;
        switch (Next()) {
            case ExpressionKind::Integer:
                if (!Integer(integer)) return false;
                break;
            case ExpressionKind::Uuid:
                if (!Uuid(uuid)) return false;
                break;
            case ExpressionKind::Text:
                if (!Text(text)) return false;
                break;
            case ExpressionKind::List:
                if (!List(count)) return false;
                elements += count;
                break;
            default:
                return false;
        }
    }
    return true;
}

bool PexaExprScanner_IsValidExpr(const void* payload, uint32_t length) {
    ExpressionReader reader(payload, length);
    return reader.Skip() && reader.AtEnd();
}

KELM_ReturnStatus PexaExprScanner_GetArgs(const void* payload, uint32_t length, const char* format, ...) {
    ExpressionReader reader(payload, length);
    const std::string_view kind = format;
    KELM_ReturnStatus status = KELM_BAD_PARAM;
    va_list args;
    va_start(args, format);
    if (kind == "%E") {
        auto* const elements = va_arg(args, PexaExprArg*);
        status = ReadElements(reader, elements, *va_arg(args, uint32_t*));
    } else if (kind == "%u") {
        status = ReadWholeUuid(reader, *va_arg(args, PEXAUUID*));
    }
    va_end(args);
    return status;
}
