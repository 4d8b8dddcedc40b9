#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/directory/pexa_uuid.h"

/// The kind of a field in a payload, as stored in its descriptor.
enum class QuilmFieldKind : uint32_t {
    Uint64 = 0,
    Uint32 = 1,
    Boolean = 2,
    UuidList = 3,
    Uuid = 4,
    Uint64Pair = 5,
    Uint32Pair = 6,
    Ipv6Address = 10,
    Ipv4Address = 11,
    RawBytes = 21,
    Text = 22,
    LongText = 23,
    Int64 = 24,
    IpAddressList = 29,
    Sequence = 30,  // list of SlackSpaceResyncBytesPerIntent
};

struct QuilmIpv4Address {
    uint8_t bytes[4];
};
struct QuilmIpv6Address {
    uint8_t bytes[16];
};
struct QuilmUuidList {
    uint32_t count;
    PEXAUUID* uuids;
};
struct QuilmIpAddressList {
    uint32_t count;
    QuilmIpv6Address* addresses;  // IPv4 addresses are mapped to IPv6
};
struct QuilmRawBytes {
    uint32_t length;
    uint8_t* bytes;
};
struct QuilmUint64Pair {
    uint64_t values[2];
};
struct QuilmUint32Pair {
    uint32_t values[2];
};

namespace QuilmDetail {
template <QuilmFieldKind kind>
struct FieldType;
#define FIELD_TYPE(kind, type)               \
    template <>                              \
    struct FieldType<QuilmFieldKind::kind> { \
        using Type = type;                   \
    };
FIELD_TYPE(Uint64, uint64_t)
FIELD_TYPE(Uint32, uint32_t)
FIELD_TYPE(Boolean, bool)
FIELD_TYPE(UuidList, QuilmUuidList)
FIELD_TYPE(Uuid, PEXAUUID)
FIELD_TYPE(Uint64Pair, QuilmUint64Pair)
FIELD_TYPE(Uint32Pair, QuilmUint32Pair)
FIELD_TYPE(Ipv6Address, QuilmIpv6Address)
FIELD_TYPE(Ipv4Address, QuilmIpv4Address)
FIELD_TYPE(RawBytes, QuilmRawBytes)
FIELD_TYPE(Text, char*)
FIELD_TYPE(LongText, char*)
FIELD_TYPE(Int64, int64_t)
FIELD_TYPE(IpAddressList, QuilmIpAddressList)
#undef FIELD_TYPE
}  // namespace QuilmDetail

// Defines a structure for each record type. In an attribute list, each attribute `x` is followed by `xPresent`, which
// is set if the payload contains the attribute. Otherwise the value of `x` has no meaning.
#define FIELD(name, kind) QuilmDetail::FieldType<QuilmFieldKind::kind>::Type name;
#define ATTRIBUTE(name, kind)                                \
    QuilmDetail::FieldType<QuilmFieldKind::kind>::Type name; \
    uint32_t name##Present;
#define RECORD(name, fields) \
    struct name {            \
        fields               \
    };
#define ATTRIBUTE_LIST(name, attributes) \
    struct name {                        \
        attributes                       \
    };
#include "platform/directory/payload_records.def"
#undef FIELD
#undef ATTRIBUTE

/// Resynchronization work of one kind that a host has queued, but not started.
struct SlackSpaceResyncBytesPerIntent {
    uint32_t intent;
    uint32_t objectsToSync;
    uint64_t bytesToSync;
};
struct QuilmSlackSpaceResyncBytes {
    uint32_t numEntries;
    SlackSpaceResyncBytesPerIntent entries[10];
};

/// Describes a field of a record. A list of descriptors ends with one that has no name.
struct QuilmFieldDescriptor {
    QuilmFieldKind kind;
    uint32_t zero;
    uint64_t valueOffset;
    uint64_t presentOffset;  // only set in attribute lists
    const char* name;
    uint64_t unused[4];
};
static_assert(sizeof(QuilmFieldDescriptor) == 64);

/// The name and the field descriptors of a record type, for example PayloadSchema<QuilmNodeEntry>::kFields.
template <class Record>
struct PayloadSchema;

#define FIELD(name, kind) {QuilmFieldKind::kind, 0, offsetof(Record, name), 0, #name, {}},
#define ATTRIBUTE(name, kind) \
    {QuilmFieldKind::kind, 0, offsetof(Record, name), offsetof(Record, name##Present), #name, {}},
#define PAYLOAD_SCHEMA(name, ...)                                          \
    template <>                                                            \
    struct PayloadSchema<name> {                                           \
        using Record = name;                                               \
        static constexpr const char* kName = #name;                        \
        static constexpr QuilmFieldDescriptor kFields[] = {__VA_ARGS__{}}; \
    };
#define RECORD(name, fields) PAYLOAD_SCHEMA(name, fields)
#define ATTRIBUTE_LIST(name, attributes) PAYLOAD_SCHEMA(name, attributes)
#include "platform/directory/payload_records.def"
PAYLOAD_SCHEMA(SlackSpaceResyncBytesPerIntent,
               FIELD(intent, Uint32) FIELD(objectsToSync, Uint32) FIELD(bytesToSync, Uint64))
#undef FIELD
#undef ATTRIBUTE
#undef PAYLOAD_SCHEMA

template <>
struct PayloadSchema<QuilmSlackSpaceResyncBytes> {
    static constexpr const char* kName = "QuilmSlackSpaceResyncBytes";
    static constexpr QuilmFieldDescriptor kFields[] = {
        {QuilmFieldKind::Uint32, 0, 0, 0, "numEntries", {}}, {QuilmFieldKind::Sequence, 0, 0, 0, "numEntries", {}}, {}};
};

struct QuilmPayloadSchemaRow {
    const char* name;
    const QuilmFieldDescriptor* fields;  // null for payloads without fixed fields
};

/// The record types of payloads, with their names. The last row has no name.
extern const QuilmPayloadSchemaRow QuilmPayloadSchemaTable[];

/// Finds the record type with this name or alias, even if it isn't in QuilmPayloadSchemaTable. Returns null if there is
/// none.
const QuilmPayloadSchemaRow* FindPayloadSchema(std::string_view name);
