/*
 * Builds the table of record types from the .def file and looks up rows by name. An alias is first
 * replaced by its record name, because the table doesn't contain aliases.
 */
#include "platform/directory/payload_records.h"

const QuilmPayloadSchemaRow QuilmPayloadSchemaTable[] = {
#define RECORD(name, fields) {#name, PayloadSchema<name>::kFields},
#define STYLE(name) {#name, nullptr},
#include "platform/directory/payload_records.def"
    {nullptr, nullptr},
};

const QuilmPayloadSchemaRow* FindPayloadSchema(std::string_view name) {
    static constexpr struct {
        std::string_view name;
        std::string_view record;
    } kAliases[] = {
#define ALIAS(name, record) {#name, #record},
#include "platform/directory/payload_records.def"
    };
    // Static, because the caller gets a pointer to it. It is compared last, after the table had no
    // match.
    static constexpr QuilmPayloadSchemaRow kResync{PayloadSchema<QuilmSlackSpaceResyncBytes>::kName,
                                                   PayloadSchema<QuilmSlackSpaceResyncBytes>::kFields};
    for (const auto& alias : kAliases)
        if (alias.name == name) name = alias.record;
    for (const QuilmPayloadSchemaRow* row = QuilmPayloadSchemaTable; row->name != nullptr; ++row)
        if (row->name == name) return row;
    return name == kResync.name ? &kResync : nullptr;
}
