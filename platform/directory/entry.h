#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/directory/pexa_uuid.h"

/// The types of entries in the cluster directory, for example QUILM_TYPE_NODE.
enum QuilmEntryType : uint8_t {
#define ENTRY_TYPE(code, name, record) QUILM_TYPE_##name = code,
#include "platform/directory/entry_types.def"
#undef ENTRY_TYPE
};

/// The header of a directory entry. In a full entry, the payload directly follows the header.
struct QUILMEntryHeader {
    static constexpr uint8_t kHealthy = 0x02;

    PEXAUUID uuid;
    PEXAUUID owner;     // the node that wrote the entry
    uint64_t revision;  // 0 for a new entry
    uint8_t typeByte;   // bits 0-6: the type; bit 7: minimumHostVersion is valid
    uint8_t flags;
    uint8_t minimumHostVersion;
    uint8_t unused;
    uint8_t md5sum[16];
    uint32_t payloadLength;

    uint8_t Type() const { return typeByte & 0x7f; }
    bool IsHealthy() const { return (flags & kHealthy) != 0; }
    uint8_t MinimumHostVersion() const { return (typeByte & 0x80) != 0 ? minimumHostVersion : 0; }
    /// Returns the payload of a full entry. Don't call this if only the header was read.
    const uint8_t* Payload() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
static_assert(sizeof(QUILMEntryHeader) == 64 && offsetof(QUILMEntryHeader, payloadLength) == 60);

/// Selects directory entries, and stores the position of a walk through them. Set the whole record to zero first, and
/// use the same record for all steps of a walk.
///
/// An entry only matches if it has this owner and this uuid, unless the flag kAnyOwner or kAnyUuid is set. Zero isn't a
/// wildcard for them. Other flags decide, for example, whether entries of hosts that have left the cluster are found.
/// The functions in provider/directory/entries.h create queries with the right ones.
struct QuilmQuery {
    static constexpr uint8_t kAnyOwner = 0x01;
    static constexpr uint8_t kAnyUuid = 0x02;
    static constexpr uint8_t kAnyType = 0x10;
    static constexpr uint8_t kAnyCluster = 0x40;

    PEXAUUID owner;
    PEXAUUID uuid;
    PEXAUUID cluster;   // zero means the host's first cluster
    uint64_t revision;  // 0 means any revision
    uint8_t type;
    uint8_t flags;
    uint8_t position[6];  // only used by the directory
};
static_assert(sizeof(QuilmQuery) == 64 && offsetof(QuilmQuery, type) == 56);

/// Returns the name of an entry type, for example "NODE", or "UNKNOWN ENTRY TYPE" if the type is unknown. Pass the
/// result of QUILMEntryHeader::Type() instead of `typeByte`, which can have an additional bit.
const char* QuilmEntryTypeToString(uint8_t type);

/// Returns the name of the record type that describes the entry's payload, or "NULL" if there is none.
const char* QuilmPayloadRecordName(const QUILMEntryHeader& header);
