#pragma once

#include "platform/directory/pexa_uuid.h"

namespace Hostsvc {

/// As the kernel tells its clusters, with which they are compared. What is no uuid stays as it is.
inline std::string NormalizeUuid(const std::string& text) {
    PEXAUUID uuid;
    return PexaUuidFromText(text, uuid) ? PexaUuidToText(uuid) : text;
}

}  // namespace Hostsvc
