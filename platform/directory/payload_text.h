#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// Appends a payload as one line of JSON. `record` is the name of the payload's record type:
/// - A record becomes an object with its fields.
/// - A KeyValueListStyle becomes an object with its attributes.
/// - A DobmStyle becomes the root node of an object's configuration. Each node has its attributes and a list of
///   "children".
/// - If there is no record type with this name, the payload becomes nested arrays.
///
/// Uuids and IP addresses become texts, raw bytes become hexadecimal digits, and absent texts become null. Returns
/// KELM_BAD_PARAM and appends nothing if the payload doesn't match the record type.
KELM_ReturnStatus AppendPayloadText(std::string& text, std::string_view record, const void* payload, uint32_t length);

/// Writes the text of AppendPayloadText() and a terminating zero byte to a buffer. On entry, `size` is the size of the
/// buffer. On success, it is the length of the text. Don't rely on whether this length includes the zero byte.
/// `schemas` must be QuilmPayloadSchemaTable, and the unnamed numbers must be 1.
extern "C" KELM_ReturnStatus PexaExprConv_BinToText(const void* payload, uint32_t length, int, char* text,
                                                    uint32_t* size, const QuilmPayloadSchemaRow* schemas,
                                                    const char* record, int);
