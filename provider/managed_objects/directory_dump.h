// Entries of the cluster's directory as one JSON text, for those who look into a host.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base_types/pexa_systems.h"
#include "platform/directory/entry.h"

namespace Hostsvc {

/// What to show. Entries are counted over all queries together.
struct DumpRequest {
    using Items = Ardel::DataArray<Kor::Host::PexaInternalSystem::QuilmQuery>;

    std::vector<QuilmQuery> queries;
    int offset = 0;
    int limit = -1;  // negative: none
    bool isGzip = false;
};

/// An item's type is a number or a name, or an option for the whole dump: "GZIP", "offset:2", "limit:100". What can't
/// be read is logged and left out. Null is an empty request.
DumpRequest ReadDumpRequest(const DumpRequest::Items* items);

/// {"result":[...], "entriesReturned": 1, "entriesLeft": 0, "totalCount": 1}, in at most `memoryMax` bytes: once an
/// entry doesn't fit, that and all later ones are only counted. A walk that fails is logged and ends there.
std::string DumpDirectory(const DumpRequest& request, uint32_t memoryMax);

/// As gzip, in Base64.
std::string GzipBase64Encode(const std::string& text);

}  // namespace Hostsvc
