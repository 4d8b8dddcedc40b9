#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/directory/pexa_uuid.h"

/// The types of directory entries: QUILM_TYPE_NODE and so on.
enum QuilmEntryType : uint8_t {
#define ENTRY_TYPE(code, name, record) QUILM_TYPE_##name = code,
#include "platform/directory/entry_types.def"
#undef ENTRY_TYPE
};

/// Head of every directory entry; the payload follows directly.
struct QUILMEntryHeader {
    static constexpr uint8_t kHealthy = 0x02;

    PEXAUUID uuid;
    PEXAUUID owner;     // the node that wrote the entry
    uint64_t revision;  // 0 for a new entry
    uint8_t typeByte;   // bits 0-6 the type; bit 7: minimumHostVersion counts
    uint8_t flags;
    uint8_t minimumHostVersion;
    uint8_t unused;
    uint8_t md5sum[16];
    uint32_t payloadLength;

    uint8_t Type() const { return typeByte & 0x7f; }
    bool IsHealthy() const { return (flags & kHealthy) != 0; }
    uint8_t MinimumHostVersion() const { return (typeByte & 0x80) != 0 ? minimumHostVersion : 0; }
    /// Only for a full entry, as the calls that fetch one return it.
    const uint8_t* Payload() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
static_assert(sizeof(QUILMEntryHeader) == 64 && offsetof(QUILMEntryHeader, payloadLength) == 60);

/// What to look for, and where a walk over the matches stands: zero it first, and keep the same record for all steps
/// of a walk. A uuid whose "any" flag is missing counts as it is, also when it is zero. The directory of a cluster at
/// work has uses of its own for 0x04, 0x08 and 0x20: each query passes those that belong to it.
struct QuilmQuery {
    static constexpr uint8_t kAnyOwner = 0x01;
    static constexpr uint8_t kAnyUuid = 0x02;
    static constexpr uint8_t kAnyType = 0x10;
    static constexpr uint8_t kAnyCluster = 0x40;

    PEXAUUID owner;
    PEXAUUID uuid;
    PEXAUUID cluster;   // zero: the host's first cluster
    uint64_t revision;  // zero: any
    uint8_t type;
    uint8_t flags;
    uint8_t position[6];  // the directory's own
};
static_assert(sizeof(QuilmQuery) == 64 && offsetof(QuilmQuery, type) == 56);

/// "NODE" and so on; "UNKNOWN ENTRY TYPE" for a type without a name. Takes a type, not a header's type byte.
const char* QuilmEntryTypeToString(uint8_t type);

/// Name of the record that the entry's payload is shown as, "NULL" when there is none.
const char* QuilmPayloadRecordName(const QUILMEntryHeader& header);
