// A fuzz target for the payloads of directory entries. Malformed payloads must be rejected without a crash or a memory
// leak. Payloads that are accepted must not become longer when they are written again, and their text must be valid
// JSON.

#include <boost/json/parse.hpp>
#include <cstdlib>
#include <string>
#include <vector>

#include "platform/directory/expression.h"
#include "platform/directory/payload_codec.h"
#include "platform/directory/payload_text.h"

namespace {

struct Schema {
    const char* name;
    const QuilmFieldDescriptor* fields;
    size_t size;
    bool isAttributeList;
};

constexpr Schema kSchemas[] = {
#define RECORD(name, fields) {#name, PayloadSchema<name>::kFields, sizeof(name), false},
#define ATTRIBUTE_LIST(name, attributes) {#name, PayloadSchema<name>::kFields, sizeof(name), true},
#include "platform/directory/payload_records.def"
    {"QuilmSlackSpaceResyncBytes", PayloadSchema<QuilmSlackSpaceResyncBytes>::kFields,
     sizeof(QuilmSlackSpaceResyncBytes), false},
};

void Require(bool condition) {
    if (!condition) std::abort();
}

bool IsShown(const char* record, const std::vector<uint8_t>& payload) {
    std::string text;
    const auto status = AppendPayloadText(text, record, payload.data(), static_cast<uint32_t>(payload.size()));
    Require(text.empty() == (status != KELM_OK));
    if (status != KELM_OK) return false;
    boost::json::error_code error;
    boost::json::parse_options options;
    options.max_depth = 1000;
    boost::json::parse(text, error, {}, options);
    Require(!error);
    return true;
}

}  // namespace

// The first byte of the input selects the record type. The rest is the payload.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const Schema& schema = kSchemas[data[0] % std::size(kSchemas)];
    const std::vector<uint8_t> payload(data + 1, data + size);
    const auto length = static_cast<uint32_t>(payload.size());
    PexaExprArg args[4];
    uint32_t count = 4;
    const bool isList = PexaExprScanner_GetArgs(payload.data(), length, "%E", args, &count) == KELM_OK;
    Require(!isList || PexaExprScanner_IsValidExpr(payload.data(), length));

    Require(!IsShown("NULL", payload) || PexaExprScanner_IsValidExpr(payload.data(), length));
    IsShown("KeyValueListStyle", payload);
    IsShown("DobmStyle", payload);

    const auto unmarshal = schema.isAttributeList ? ExprMsh_UmshSingleAttributeList : ExprMsh_UmshSingleStructure;
    std::vector<uint8_t> record(schema.size);
    const bool isRecord =
        unmarshal(&exprDefaultAlloc, schema.fields, payload.data(), length, "record", record.data()) == KELM_OK;
    if (!schema.isAttributeList) Require(IsShown(schema.name, payload) == isRecord);
    if (!isRecord) return 0;
    Require(isList);
    // The payload may encode numbers with more bytes than necessary. The writer never does, so the new payload isn't
    // longer.
    Require(MakePayload(schema.fields, "record", record.data()).size() <= payload.size());
    ExprMsh_DeallocStructure(&exprDefaultAlloc, schema.fields, record.data());
    return 0;
}
