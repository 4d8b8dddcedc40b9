/*
 * Converts records to payloads and back, guided by tables of field descriptors that end with a
 * null name. A structure is a list of bare values in the order of its table, while an attribute
 * list holds pairs of a name and a value. ReadField() and WriteField() are counterparts that
 * handle one value of each kind, so a change to one usually needs the same change in the other.
 * Both ways of reading end in Finish(), which relies on the record having been zeroed beforehand
 * to free a half-read one.
 */
#include "platform/directory/payload_codec.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>

#include "platform/directory/expression.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/log.h"

// The memory isn't cleared, and `alloc` can return null, which the readers below report as
// KELM_NO_MEMORY.
const ExprAllocator exprDefaultAlloc = {[](void*, size_t size) { return std::malloc(size); },
                                        [](void*, void* block) { std::free(block); }, nullptr};

namespace {

// The code below handles uuids and IPv6 addresses alike, because both have 16 bytes.
static_assert(sizeof(QuilmIpv6Address) == sizeof(PEXAUUID) && sizeof(QuilmUuidList) == sizeof(QuilmIpAddressList));

// Copies the bytes instead of casting the pointer, so a field may be read as another type of the
// same layout, such as an address as a PEXAUUID, whatever its alignment.
template <class T>
T Load(const void* value) {
    T result;
    std::memcpy(static_cast<void*>(&result), value, sizeof result);
    return result;
}

template <class T>
void Store(void* value, const T& content) {
    std::memcpy(value, static_cast<const void*>(&content), sizeof content);
}

// Offsets in the descriptors count bytes from the start of the record.
uint8_t* At(void* record, uint64_t offset) { return static_cast<uint8_t*>(record) + offset; }
const uint8_t* At(const void* record, uint64_t offset) { return static_cast<const uint8_t*>(record) + offset; }

// ---- Reading

template <class T>
bool ReadInteger(ExpressionReader& reader, uint64_t largest, void* value) {
    uint64_t number = 0;
    // The limit is checked before the cast. Otherwise 4294967296 would be stored in a 32-bit field
    // as 0. A rejected number leaves the field unchanged.
    if (!reader.Integer(number) || number > largest) return false;
    Store(value, static_cast<T>(number));
    return true;
}

// The second number directly follows the first, at offset 8 for 64-bit and 4 for 32-bit pairs.
template <class T>
bool ReadPair(ExpressionReader& reader, uint64_t largest, void* value) {
    uint32_t count = 0;
    return reader.List(count) && count == 2 && ReadInteger<T>(reader, largest, value) &&
           ReadInteger<T>(reader, largest, At(value, sizeof(T)));
}

// Copies a text or byte string into a new block and adds a zero byte, which `bytes` doesn't count.
// An absent value leaves `*block` null, while an empty one gets a block of one byte, so the two
// remain distinguishable.
KELM_ReturnStatus ReadBytes(ExpressionReader& reader, const ExprAllocator& allocator, std::string_view& bytes,
                            void** block) {
    if (reader.SkipIfAbsent()) return KELM_OK;
    if (!reader.Text(bytes)) return KELM_BAD_PARAM;
    *block = allocator.alloc(allocator.context, bytes.size() + 1);
    if (*block == nullptr) return KELM_NO_MEMORY;
    std::memcpy(*block, bytes.data(), bytes.size());
    static_cast<char*>(*block)[bytes.size()] = 0;
    return KELM_OK;
}

KELM_ReturnStatus ReadText(ExpressionReader& reader, const ExprAllocator& allocator, void* value) {
    std::string_view text;
    void* block = nullptr;
    const KELM_ReturnStatus status = ReadBytes(reader, allocator, text, &block);
    // The block is stored even if the text is rejected below, because Finish() can only free what
    // the record points to.
    Store(value, block);
    // The record keeps only a pointer, so the text ends at its first zero byte. A text such as
    // "a\0b" would silently become "a", and is refused instead.
    return status == KELM_OK && text.find('\0') != text.npos ? KELM_BAD_PARAM : status;
}

KELM_ReturnStatus ReadRawBytes(ExpressionReader& reader, const ExprAllocator& allocator, void* value) {
    std::string_view bytes;
    void* block = nullptr;
    const KELM_ReturnStatus status = ReadBytes(reader, allocator, bytes, &block);
    // Zero bytes are allowed here, because the length is stored along with the pointer. It doesn't
    // include the terminator that ReadBytes() adds.
    Store(value, QuilmRawBytes{static_cast<uint32_t>(bytes.size()), static_cast<uint8_t*>(block)});
    return status;
}

KELM_ReturnStatus ReadUuidList(ExpressionReader& reader, const ExprAllocator& allocator, void* value) {
    uint32_t count = 0;
    if (!reader.List(count)) return KELM_BAD_PARAM;
    // Leaves the field as it is, which in a zeroed record means a count of 0 and a null pointer.
    if (count == 0) return KELM_OK;
    auto* uuids = static_cast<PEXAUUID*>(allocator.alloc(allocator.context, count * sizeof(PEXAUUID)));
    if (uuids == nullptr) return KELM_NO_MEMORY;
    // The list is attached to the record before its elements are read. If one of them is
    // malformed, Finish() still finds the block and frees it.
    Store(value, QuilmUuidList{count, uuids});
    for (uint32_t i = 0; i < count; ++i)
        if (!reader.Uuid(uuids[i])) return KELM_BAD_PARAM;
    return KELM_OK;
}

// Takes the whole record rather than one field, because the number of entries is a field of its
// own. That field must have a descriptor before the sequence's, or `numEntries` would still be 0
// here and only an empty sequence would match. The count is also limited by the fixed array.
bool ReadSequence(ExpressionReader& reader, void* record) {
    auto* sequence = static_cast<QuilmSlackSpaceResyncBytes*>(record);
    uint32_t count = 0;
    if (!reader.List(count) || count != sequence->numEntries || count > std::size(sequence->entries)) return false;
    for (uint32_t i = 0; i < count; ++i) {
        // Skipping an element finds its end. The bytes in between are then read as a separate
        // payload, which must be used up completely.
        const uint8_t* start = reader.Position();
        if (!reader.Skip() ||
            ExprMsh_UmshSlackSpaceResyncBytesPerIntent(start, static_cast<uint32_t>(reader.Position() - start),
                                                       &sequence->entries[i]) != KELM_OK)
            return false;
    }
    return true;
}

// Reads one value into the place that the descriptor gives. Kinds with the same layout share a
// case. On failure, the record may be partly filled, and the caller must pass the status on to
// Finish().
KELM_ReturnStatus ReadField(ExpressionReader& reader, const ExprAllocator& allocator, const QuilmFieldDescriptor& field,
                            void* record) {
    void* value = At(record, field.valueOffset);
    const auto answer = [](bool good) -> KELM_ReturnStatus { return good ? KELM_OK : KELM_BAD_PARAM; };
    switch (field.kind) {
        case QuilmFieldKind::Uint64:
        case QuilmFieldKind::Int64:
            // Signed numbers travel as their unsigned bit pattern, so -1 is 18446744073709551615
            // in the payload.
            return answer(ReadInteger<uint64_t>(reader, UINT64_MAX, value));
        case QuilmFieldKind::Uint32:
        case QuilmFieldKind::Ipv4Address:
            return answer(ReadInteger<uint32_t>(reader, UINT32_MAX, value));
        case QuilmFieldKind::Boolean:
            // Only 0 and 1 are valid, so a 2 makes the payload invalid instead of counting as
            // true.
            return answer(ReadInteger<uint8_t>(reader, 1, value));
        case QuilmFieldKind::Uuid:
        case QuilmFieldKind::Ipv6Address: {
            PEXAUUID uuid{};
            const bool good = reader.Uuid(uuid);
            Store(value, uuid);
            return answer(good);
        }
        case QuilmFieldKind::Uint64Pair:
            return answer(ReadPair<uint64_t>(reader, UINT64_MAX, value));
        case QuilmFieldKind::Uint32Pair:
            return answer(ReadPair<uint32_t>(reader, UINT32_MAX, value));
        case QuilmFieldKind::Text:
        case QuilmFieldKind::LongText:
            return ReadText(reader, allocator, value);
        case QuilmFieldKind::RawBytes:
            return ReadRawBytes(reader, allocator, value);
        case QuilmFieldKind::UuidList:
        case QuilmFieldKind::IpAddressList:
            return ReadUuidList(reader, allocator, value);
        case QuilmFieldKind::Sequence:
            return answer(ReadSequence(reader, record));
    }
    // Reached only if the descriptor's kind is none of the enumerators above.
    return KELM_BAD_PARAM;
}

// Reads the name and the value of the next attribute.
KELM_ReturnStatus ReadAttribute(ExpressionReader& reader, const ExprAllocator& allocator,
                                const QuilmFieldDescriptor* descriptors, void* record) {
    uint32_t parts = 0;
    std::string_view name;
    if (!reader.List(parts) || parts != 2 || !reader.Text(name)) return KELM_BAD_PARAM;
    // The search stops at the descriptor without a name, which then stands for an unknown
    // attribute. Its value must still be skipped, so that the reader is at the next attribute.
    const QuilmFieldDescriptor* field = descriptors;
    while (field->name != nullptr && name != field->name) ++field;
    if (field->name == nullptr) return reader.Skip() ? KELM_OK : KELM_BAD_PARAM;
    void* present = At(record, field->presentOffset);
    // A repeated attribute is an error. Reading it would replace the pointer to the first text or
    // list, and that block could no longer be freed.
    if (Load<uint32_t>(present) != 0) return KELM_BAD_PARAM;
    Store(present, uint32_t{1});
    return ReadField(reader, allocator, *field, record);
}

// Finishes reading a record. Checks that no data follows it, and frees the record's content after a failure.
KELM_ReturnStatus Finish(const ExpressionReader& reader, const ExprAllocator* allocator,
                         const QuilmFieldDescriptor* descriptors, const char* name, void* record,
                         KELM_ReturnStatus status) {
    // Leftover data only matters after a successful read, so an earlier status such as
    // KELM_NO_MEMORY isn't replaced.
    if (status == KELM_OK && !reader.AtEnd()) status = KELM_BAD_PARAM;
    if (status != KELM_OK) {
        // Fields that weren't reached are still zero, so their null pointers are skipped. With a
        // record that wasn't zeroed, this would free arbitrary addresses.
        ExprMsh_DeallocStructure(allocator, descriptors, record);
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_VERBOSE, "The payload is not a valid %1", name);
    }
    return status;
}

// ---- Writing

void WriteText(ExpressionWriter& writer, const char* text) {
    // Null becomes an empty list and "" an empty text, so a reader can tell them apart.
    if (text == nullptr)
        writer.List(0);
    else
        writer.Text(text);
}

// Declared early because WriteField() and WriteRecord() call each other: an entry of a sequence is
// a record of its own.
void WriteRecord(ExpressionWriter& writer, const QuilmFieldDescriptor* descriptors, const void* record);

void WriteField(ExpressionWriter& writer, const QuilmFieldDescriptor& field, const void* record) {
    const void* value = At(record, field.valueOffset);
    switch (field.kind) {
        case QuilmFieldKind::Uint64:
        case QuilmFieldKind::Int64:
            writer.Integer(Load<uint64_t>(value));
            break;
        case QuilmFieldKind::Uint32:
        case QuilmFieldKind::Ipv4Address:
            writer.Integer(Load<uint32_t>(value));
            break;
        case QuilmFieldKind::Boolean:
            // Any nonzero byte is written as 1, because ReadField() accepts nothing larger.
            writer.Integer(Load<uint8_t>(value) != 0);
            break;
        case QuilmFieldKind::Uuid:
        case QuilmFieldKind::Ipv6Address:
            writer.Uuid(Load<PEXAUUID>(value));
            break;
        case QuilmFieldKind::Uint64Pair:
            writer.List(2).Integer(Load<uint64_t>(value)).Integer(Load<uint64_t>(At(value, 8)));
            break;
        case QuilmFieldKind::Uint32Pair:
            writer.List(2).Integer(Load<uint32_t>(value)).Integer(Load<uint32_t>(At(value, 4)));
            break;
        case QuilmFieldKind::Text:
        case QuilmFieldKind::LongText:
            WriteText(writer, Load<const char*>(value));
            break;
        case QuilmFieldKind::RawBytes: {
            const auto raw = Load<QuilmRawBytes>(value);
            // The pointer decides, not the length: bytes with length 0 but a valid pointer are
            // written as an empty text.
            if (raw.bytes == nullptr)
                writer.List(0);
            else
                writer.Text({reinterpret_cast<const char*>(raw.bytes), raw.length});
            break;
        }
        case QuilmFieldKind::UuidList:
        case QuilmFieldKind::IpAddressList: {
            const auto list = Load<QuilmUuidList>(value);
            writer.List(list.count);
            for (uint32_t i = 0; i < list.count; ++i) writer.Uuid(list.uuids[i]);
            break;
        }
        case QuilmFieldKind::Sequence: {
            const auto& sequence = *static_cast<const QuilmSlackSpaceResyncBytes*>(record);
            // The limit keeps the loop within the fixed array if `numEntries` is larger.
            const auto count = std::min<uint32_t>(sequence.numEntries, std::size(sequence.entries));
            writer.List(count);
            for (uint32_t i = 0; i < count; ++i)
                WriteRecord(writer, PayloadSchema<SlackSpaceResyncBytesPerIntent>::kFields, &sequence.entries[i]);
            break;
        }
    }
}

std::vector<uint8_t> WriteAttributeList(const QuilmFieldDescriptor* descriptors, const void* record) {
    const auto isPresent = [&](const QuilmFieldDescriptor& field) {
        // Only the lowest bit counts, so a value of 2 doesn't mark the attribute as present.
        return (Load<uint32_t>(At(record, field.presentOffset)) & 1) != 0;
    };
    // The list's length precedes its items, so the present attributes are counted in a first pass.
    // Both passes must use the same test, or the length would be wrong.
    uint32_t count = 0;
    for (const auto* field = descriptors; field->name != nullptr; ++field) count += isPresent(*field) ? 1 : 0;
    ExpressionWriter writer;
    writer.List(count);
    for (const auto* field = descriptors; field->name != nullptr; ++field) {
        if (!isPresent(*field)) continue;
        writer.List(2).Text(field->name);
        WriteField(writer, *field, record);
    }
    return writer.Bytes();
}

/// Returns the size of a buffer for the record's payload. It is larger than necessary, because the library of a real
/// host may write more bytes for each value than WriteField().
size_t GetPayloadCapacity(const QuilmFieldDescriptor* descriptors, const void* record) {
    constexpr size_t kMaxFieldSize = 64;  // the size of a field, without its text, list or bytes
    constexpr size_t kMaxUuidSize = 32;
    // Starts with room for the enclosing list. For example, a record with three fields, one of
    // them a text of 5 characters, gets 64 + 3 * 64 + 5 = 261 bytes.
    size_t size = kMaxFieldSize;
    for (const auto* field = descriptors; field->name != nullptr; ++field) {
        const void* value = At(record, field->valueOffset);
        size += kMaxFieldSize;
        switch (field->kind) {
            case QuilmFieldKind::Text:
            case QuilmFieldKind::LongText:
                if (const auto* text = Load<const char*>(value)) size += std::strlen(text);
                break;
            case QuilmFieldKind::RawBytes:
                size += Load<QuilmRawBytes>(value).length;
                break;
            case QuilmFieldKind::UuidList:
            case QuilmFieldKind::IpAddressList:
                // A list of three uuids adds 96 bytes to the 64 of its field.
                size += Load<QuilmUuidList>(value).count * kMaxUuidSize;
                break;
            case QuilmFieldKind::Sequence:
                // Reserves space for the full array, regardless of how many entries are in use.
                size += std::size(QuilmSlackSpaceResyncBytes{}.entries) * kMaxFieldSize;
                break;
            default:
                break;
        }
    }
    return size;
}

uint32_t CountFields(const QuilmFieldDescriptor* descriptors) {
    uint32_t count = 0;
    while (descriptors[count].name != nullptr) ++count;
    return count;
}

// Writes no names, so a value is identified only by its position. Adding, removing or moving a
// descriptor therefore changes the format for both directions.
void WriteRecord(ExpressionWriter& writer, const QuilmFieldDescriptor* descriptors, const void* record) {
    writer.List(CountFields(descriptors));
    for (const auto* field = descriptors; field->name != nullptr; ++field) WriteField(writer, *field, record);
}

}  // namespace

KELM_ReturnStatus ExprMsh_UmshSingleStructure(const ExprAllocator* allocator, const QuilmFieldDescriptor* descriptors,
                                              const void* payload, uint32_t length, const char* name, void* record) {
    ExpressionReader reader(payload, length);
    uint32_t count = 0;
    // The number of values must match the table exactly. A payload with one field more or less is
    // rejected before anything is stored.
    KELM_ReturnStatus status = reader.List(count) && count == CountFields(descriptors) ? KELM_OK : KELM_BAD_PARAM;
    for (const auto* field = descriptors; status == KELM_OK && field->name != nullptr; ++field)
        status = ReadField(reader, *allocator, *field, record);
    return Finish(reader, allocator, descriptors, name, record, status);
}

KELM_ReturnStatus ExprMsh_UmshSingleAttributeList(const ExprAllocator* allocator,
                                                  const QuilmFieldDescriptor* descriptors, const void* payload,
                                                  uint32_t length, const char* name, void* record) {
    ExpressionReader reader(payload, length);
    uint32_t count = 0;
    KELM_ReturnStatus status = reader.List(count) ? KELM_OK : KELM_BAD_PARAM;
    // The payload determines the order and number of attributes. Those it lacks keep a present
    // mark of 0 and aren't an error.
    for (; status == KELM_OK && count > 0; --count) status = ReadAttribute(reader, *allocator, descriptors, record);
    return Finish(reader, allocator, descriptors, name, record, status);
}

KELM_ReturnStatus ExprMsh_MshSingleStructure(const QuilmFieldDescriptor* descriptors, const char*, const void* record,
                                             uint32_t* length, void* payload) {
    // The payload is built completely before it is copied, so a buffer that is too small isn't
    // partly filled.
    ExpressionWriter writer;
    WriteRecord(writer, descriptors, record);
    return CopyToBuffer(writer.Bytes().data(), writer.Bytes().size(), length, payload);
}

KELM_ReturnStatus CopyToBuffer(const void* bytes, size_t count, uint32_t* length, void* buffer) {
    // After this check, `count` fits into the 32 bits of `*length`, so the cast below can't cut it
    // off.
    if (count > *length) return KELM_BUFFER_TOO_SMALL;
    // memcpy() must not get a null pointer even for 0 bytes, and an empty source may have one.
    if (count > 0) std::memcpy(buffer, bytes, count);
    *length = static_cast<uint32_t>(count);
    return KELM_OK;
}

// The allocator must be the one used for reading. The pointers aren't reset, so a second call for
// the same record would free the blocks twice. A new field kind that owns memory needs a case
// here, because the default frees nothing.
void ExprMsh_DeallocStructure(const ExprAllocator* allocator, const QuilmFieldDescriptor* descriptors, void* record) {
    for (const auto* field = descriptors; field->name != nullptr; ++field) {
        const void* value = At(record, field->valueOffset);
        void* block = nullptr;
        switch (field->kind) {
            case QuilmFieldKind::Text:
            case QuilmFieldKind::LongText:
                block = Load<void*>(value);
                break;
            case QuilmFieldKind::RawBytes:
            case QuilmFieldKind::UuidList:
            case QuilmFieldKind::IpAddressList:
                block = Load<QuilmUuidList>(value).uuids;  // all three types consist of a count and a pointer
                break;
            default:
                break;
        }
        if (block != nullptr) allocator->free(allocator->context, block);
    }
}

KELM_ReturnStatus ExprMsh_UmshSlackSpaceResyncBytesPerIntent(const void* payload, uint32_t length,
                                                             SlackSpaceResyncBytesPerIntent* element) {
    using Schema = PayloadSchema<SlackSpaceResyncBytesPerIntent>;
    // Entries don't use the allocator of the enclosing read, but always the default one.
    return ExprMsh_UmshSingleStructure(&exprDefaultAlloc, Schema::kFields, payload, length, Schema::kName, element);
}

std::vector<uint8_t> MakePayload(const QuilmFieldDescriptor* descriptors, const char* name, const void* record) {
    // Only the simulated host and tests write attribute lists, so this needn't be the format of a real host.
    if (descriptors[0].presentOffset != 0) return WriteAttributeList(descriptors, record);
    // The vector starts out zeroed, as ExprMsh_MshSingleStructure() requires of its buffer.
    std::vector<uint8_t> payload(GetPayloadCapacity(descriptors, record));
    // Passes the capacity in and receives the number of bytes written, to which the vector is cut
    // at the end.
    auto length = static_cast<uint32_t>(payload.size());
    if (const auto status = ExprMsh_MshSingleStructure(descriptors, name, record, &length, payload.data())) {
        // Room for the eight hexadecimal digits of a 32-bit number and the terminator.
        char text[9];
        std::snprintf(text, sizeof text, "%x", status);
        throw Welmo::Exception(Welmo::Format("Failed to write the payload of a %1: status 0x%2", name, text));
    }
    payload.resize(length);
    return payload;
}
