#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// Allocates the memory for full entries, texts and lists. Each block must be freed by the allocator that allocated it.
struct ExprAllocator {
    void* (*alloc)(void* context, size_t size);
    void (*free)(void* context, void* block);
    void* context;
};
extern const ExprAllocator exprDefaultAlloc;
/// Does the same as exprDefaultAlloc, but sets the memory to zero.
inline constexpr ExprAllocator kZeroingAlloc = {[](void*, size_t size) { return std::calloc(1, size); },
                                                [](void*, void* block) { std::free(block); }, nullptr};

extern "C" {

// The next functions convert payloads to records (Umsh) and records to payloads (Msh). `descriptors` describes the
// record's fields. `name` is the record's name, and only used in the log.
//
// The caller must zero a record before reading into it. If the payload doesn't match the record, reading returns
// KELM_BAD_PARAM. After a failure, the record may contain invalid pointers, so it must not be freed.

KELM_ReturnStatus ExprMsh_UmshSingleStructure(const ExprAllocator* allocator, const QuilmFieldDescriptor* descriptors,
                                              const void* payload, uint32_t length, const char* name, void* record);

/// Reads an attribute list, and marks each attribute that the payload contains as present. Skips attributes without a
/// descriptor.
KELM_ReturnStatus ExprMsh_UmshSingleAttributeList(const ExprAllocator* allocator,
                                                  const QuilmFieldDescriptor* descriptors, const void* payload,
                                                  uint32_t length, const char* name, void* record);

/// Writes a payload to a buffer that the caller has set to zero. On entry, `length` is the size of the buffer. On
/// success, it is the size of the payload. If the payload doesn't fit, returns KELM_BUFFER_TOO_SMALL. There is no way
/// to ask for the required size.
KELM_ReturnStatus ExprMsh_MshSingleStructure(const QuilmFieldDescriptor* descriptors, const char* name,
                                             const void* record, uint32_t* length, void* payload);

/// Frees the texts and lists of a record or attribute list, but leaves the pointers to them in the record.
void ExprMsh_DeallocStructure(const ExprAllocator* allocator, const QuilmFieldDescriptor* descriptors, void* record);

/// Reads one element of the list in QuilmSlackSpaceResyncBytes.
KELM_ReturnStatus ExprMsh_UmshSlackSpaceResyncBytesPerIntent(const void* payload, uint32_t length,
                                                             SlackSpaceResyncBytesPerIntent* element);

}  // extern "C"

/// Copies bytes to a caller's buffer. On entry, `length` is the size of the buffer. On success, it is the number of
/// bytes. If the buffer is too small, changes nothing and returns KELM_BUFFER_TOO_SMALL.
KELM_ReturnStatus CopyToBuffer(const void* bytes, size_t count, uint32_t* length, void* buffer);

/// Converts a record or attribute list to a payload. Throws Welmo::Exception if the record can't be converted.
std::vector<uint8_t> MakePayload(const QuilmFieldDescriptor* descriptors, const char* name, const void* record);
template <class Record>
std::vector<uint8_t> MakePayload(const Record& record) {
    return MakePayload(PayloadSchema<Record>::kFields, PayloadSchema<Record>::kName, &record);
}

/// Reads a payload into `record`, which the caller must have set to zero.
template <class Record>
KELM_ReturnStatus ReadPayload(const void* payload, uint32_t length, Record& record) {
    using Schema = PayloadSchema<Record>;
    const auto unmarshal =
        Schema::kFields[0].presentOffset != 0 ? ExprMsh_UmshSingleAttributeList : ExprMsh_UmshSingleStructure;
    return unmarshal(&exprDefaultAlloc, Schema::kFields, payload, length, Schema::kName, &record);
}
template <class Record>
KELM_ReturnStatus ReadPayload(const std::vector<uint8_t>& payload, Record& record) {
    return ReadPayload(payload.data(), static_cast<uint32_t>(payload.size()), record);
}
