#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// Where full entries, texts and lists come from; a block goes back through the allocator that it came from.
struct ExprAllocator {
    void* (*alloc)(void* context, size_t size);
    void (*free)(void* context, void* block);
    void* context;
};
extern const ExprAllocator exprDefaultAlloc;

// Payloads to records and back, by the record's descriptors. The record's name is for the log. A payload that isn't
// this record's answers KELM_BAD_PARAM. The record must be zeroed before it is read; after a failure it holds nothing
// to free.

KELM_ReturnStatus ExprMsh_UmshSingleStructure(const ExprAllocator* allocator, const QuilmFieldDescriptor* descriptors,
                                              const void* payload, uint32_t length, const char* name, void* record);

/// Sets the mark of each attribute that the payload has. Attributes without a descriptor are passed over.
KELM_ReturnStatus ExprMsh_UmshSingleAttributeList(const ExprAllocator* allocator,
                                                  const QuilmFieldDescriptor* descriptors, const void* payload,
                                                  uint32_t length, const char* name, void* record);

/// `length` comes in as the size of `payload` and goes out as what the record takes, also with KELM_BUFFER_TOO_SMALL.
KELM_ReturnStatus ExprMsh_MshSingleStructure(const QuilmFieldDescriptor* descriptors, const char* name,
                                             const void* record, uint32_t* length, void* payload);
KELM_ReturnStatus ExprMsh_MshSingleAttributeList(const QuilmFieldDescriptor* descriptors, const char* name,
                                                 const void* record, uint32_t* length, void* payload);

/// What all do that fill a caller's buffer: `length` comes in as its size and goes out as that of the bytes, also with
/// KELM_BUFFER_TOO_SMALL.
KELM_ReturnStatus CopyToBuffer(const void* bytes, size_t count, uint32_t* length, void* buffer);

/// Frees the texts and lists of a record or attribute list, which may be used or released again afterwards.
void ExprMsh_DeallocStructure(const ExprAllocator* allocator, const QuilmFieldDescriptor* descriptors, void* record);

/// One element of the resync record's sequence.
KELM_ReturnStatus ExprMsh_UmshSlackSpaceResyncBytesPerIntent(const void* payload, uint32_t length,
                                                             SlackSpaceResyncBytesPerIntent* element);

/// The payload of a record or attribute list, as its writer makes it.
std::vector<uint8_t> MakePayload(const QuilmFieldDescriptor* descriptors, const char* name, const void* record);
template <class Record>
std::vector<uint8_t> MakePayload(const Record& record) {
    return MakePayload(PayloadSchema<Record>::kFields, PayloadSchema<Record>::kName, &record);
}

/// The record that the payload holds, read into a zeroed one.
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
