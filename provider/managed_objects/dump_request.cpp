// Parses the requests that directory_dump.h describes.
#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "platform/runtime/log.h"
#include "platform/runtime/string_util.h"
#include "provider/managed_objects/directory_dump.h"
#include "provider/util/main_log.h"

namespace Hostsvc {

namespace {

constexpr uint8_t kLastType = 92;

/// Reads the number or the name of an entry type. A number may be followed by any text. Returns 0 if the text is
/// neither.
uint8_t ReadType(const std::string& text) {
    char* end = nullptr;
    errno = 0;
    const long number = std::strtol(text.c_str(), &end, 10);
    if (end != text.c_str() && errno == 0 && number >= INT_MIN && number <= INT_MAX) {
        return number >= 1 && number <= kLastType ? static_cast<uint8_t>(number) : 0;
    }
    for (uint8_t type = 1; type <= kLastType; ++type) {
        if (text == QuilmEntryTypeToString(type)) return type;
    }
    return 0;
}

/// Reads a uuid, "PEXA_UUID_SELF" or "PEXA_UUID_NULL". A uuid may have white space before it. Returns false if the text
/// is empty or isn't a uuid.
bool ReadUuid(const std::string& text, PEXAUUID& uuid) {
    if (text == "PEXA_UUID_SELF") {
        uuid = kThisHostUuid;
    } else if (text == "PEXA_UUID_NULL") {
        uuid = {};
    } else {
        return ScanPexaUuid(text.substr(std::min(text.find_first_not_of(" \t\r\n"), text.size())), uuid);
    }
    return true;
}

/// Reads the value of the option `name` from a text such as "limit:100". Returns false if the text contains another
/// option. If the value isn't a valid number, logs an error, leaves `value` unchanged and returns true.
bool ReadOption(const std::string& text, const std::string& name, int& value) {
    if (!text.starts_with(name)) return false;
    try {
        const int64_t number = Welmo::StringUtil::ParseInt(text.substr(name.size()));
        if (number < INT_MIN || number > INT_MAX) throw Welmo::Exception("The number is out of range");
        value = static_cast<int>(number);
    } catch (const std::exception& e) {
        MainLog().Log(Welmo::LEVEL_ERROR, "The option %1 has no effect: %2", text, e);
    }
    return true;
}

}  // namespace

DumpRequest ReadDumpRequest(const DumpRequest::Items* items) {
    DumpRequest request;
    if (items == nullptr) return request;
    for (const auto* item : *items) {
        if (item == nullptr) continue;
        const std::string type = item->type.GetValueOr("");
        if (type == "GZIP") {
            request.isGzip = true;
            continue;
        }
        if (type.starts_with("Select:") || ReadOption(type, "offset:", request.offset) ||
            ReadOption(type, "limit:", request.limit)) {
            continue;
        }
        QuilmQuery query{};
        query.type = ReadType(type);
        if (query.type == 0) {
            MainLog().Log(Welmo::LEVEL_ERROR, "Unknown quilm query type %1", type);
            continue;
        }
        query.flags = 0x08;
        if (!ReadUuid(item->uuid.GetValueOr(""), query.uuid)) query.flags |= QuilmQuery::kAnyUuid;
        if (!ReadUuid(item->owner.GetValueOr(""), query.owner)) query.flags |= QuilmQuery::kAnyOwner;
        request.queries.push_back(query);
    }
    return request;
}

}  // namespace Hostsvc
