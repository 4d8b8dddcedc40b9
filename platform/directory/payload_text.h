#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// Appends a payload as one line of JSON. A record is an object of its fields, a KeyValueListStyle one of its
/// attributes, a DobmStyle the configuration's root: each node with its attributes, and those below it as "children".
/// Without a record of that name it is what the bytes say: nested arrays. Uuids and addresses are texts, raw bytes
/// hexadecimal, absent texts null. KELM_BAD_PARAM, with nothing appended: the payload isn't that record's.
KELM_ReturnStatus AppendPayloadText(std::string& text, std::string_view record, const void* payload, uint32_t length);

/// The same text, without a NUL behind it. `size` comes in as the room in `text` and goes out as what it takes, also
/// with KELM_BUFFER_TOO_SMALL. `schemas` is QuilmPayloadSchemaTable; the numbers are 1.
KELM_ReturnStatus PexaExprConv_BinToText(const void* payload, uint32_t length, int, char* text, uint32_t* size,
                                         const QuilmPayloadSchemaRow* schemas, const char* record, int);
