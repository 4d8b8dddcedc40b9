#include "platform/directory/entry.h"

namespace {

struct TypeRow {
    const char* name;
    const char* record;
};

constexpr TypeRow kTypes[] = {
    {"UNKNOWN ENTRY TYPE", "NULL"},
#define ENTRY_TYPE(code, name, record) {#name, #record},
#include "platform/directory/entry_types.def"
#undef ENTRY_TYPE
};

const TypeRow& Row(uint8_t type) { return kTypes[type < std::size(kTypes) ? type : 0]; }

}  // namespace

const char* QuilmEntryTypeToString(uint8_t type) { return Row(type).name; }

const char* QuilmPayloadRecordName(const QUILMEntryHeader& header) { return Row(header.Type()).record; }
