#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "platform/directory/payload_codec.h"

/// Returns true if the record contains a value for this field. Only the fields of attribute lists can be absent.
inline bool IsPresent(const QuilmFieldDescriptor& field, const uint8_t* record) {
    return field.presentOffset == 0 || (record[field.presentOffset] & 1) != 0;
}

/// A record or attribute list whose type is only known at run time, from its field descriptors. The destructor frees
/// the record's texts and lists.
class PayloadRecord {
public:
    explicit PayloadRecord(const QuilmFieldDescriptor* fields) : _fields(fields) {}
    ~PayloadRecord() { ExprMsh_DeallocStructure(&exprDefaultAlloc, _fields, _memory); }
    PayloadRecord(const PayloadRecord&) = delete;
    PayloadRecord& operator=(const PayloadRecord&) = delete;

    /// Reads the payload into the record. Must not be called more than once. Returns KELM_BAD_PARAM if the payload is
    /// for another type of record.
    KELM_ReturnStatus Read(const void* payload, uint32_t length, const char* name) {
        const bool isAttributeList = _fields[0].presentOffset != 0;
        const auto unmarshal = isAttributeList ? ExprMsh_UmshSingleAttributeList : ExprMsh_UmshSingleStructure;
        const KELM_ReturnStatus status = unmarshal(&exprDefaultAlloc, _fields, payload, length, name, _memory);
        // After a failure, the record may contain invalid pointers. The destructor must not free them.
        if (status != KELM_OK) std::ranges::fill(_memory, 0);
        return status;
    }

    uint8_t* Data() { return _memory; }

private:
    static constexpr size_t kMaxSize = std::max({
#define RECORD(name, fields) sizeof(name),
#define ATTRIBUTE_LIST(name, attributes) sizeof(name),
#include "platform/directory/payload_records.def"
        sizeof(QuilmSlackSpaceResyncBytes),
    });

    const QuilmFieldDescriptor* _fields;
    alignas(uint64_t) uint8_t _memory[kMaxSize]{};
};
