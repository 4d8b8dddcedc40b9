// Returns entries of the cluster's directory as JSON, for troubleshooting.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base_types/pexa_systems.h"
#include "platform/directory/entry.h"

namespace Hostsvc {

/// Selects the entries of a dump. `offset` and `limit` apply to the results of all queries together.
struct DumpRequest {
    using Items = Ardel::DataArray<Kor::Host::PexaInternalSystem::QuilmQuery>;

    std::vector<QuilmQuery> queries;
    int offset = 0;
    int limit = -1;  // a negative limit means no limit
    bool isGzip = false;
};

/// Reads a request from the items that an API client sent. The type of an item is the number or name of an entry type,
/// or an option for the whole dump: "GZIP", "offset:2" or "limit:100". Invalid items are logged and skipped. Returns a
/// request without queries if `items` is null.
DumpRequest ReadDumpRequest(const DumpRequest::Items* items);

/// Returns the selected entries as JSON, followed by their counts: {"result":[...], "entriesReturned": 1,
/// "entriesLeft": 0, "totalCount": 1}. The text has at most `memoryMax` bytes. If an entry doesn't fit, this entry and
/// all later ones are only counted. If a query fails, the failure is logged, and the remaining entries of this query
/// are missing.
std::string DumpDirectory(const DumpRequest& request, uint32_t memoryMax);

/// Compresses the text with gzip, and encodes the result in Base64.
std::string GzipBase64Encode(const std::string& text);

}  // namespace Hostsvc
