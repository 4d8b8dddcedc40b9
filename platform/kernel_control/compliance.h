// What the storage product's library tells about an object and its policy.
#pragma once

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// The library can't tell yet: ask again a little later.
inline constexpr KELM_ReturnStatus KELM_RETRY_OPERATION = 0xbad011f;

/// The policy that the object should have, and what it has. Both records come in zeroed, and the caller frees their
/// texts and lists, also after a failure. `health` is 0 for an object without fault. Nobody asks for what the other
/// arguments would return. KELM_NOT_FOUND: there is no such object.
KELM_ReturnStatus PexaCompliance_GetComplianceDetail(uint64_t handle, const PEXAUUID* object,
                                                     PexaConfigurationPolicy* expected,
                                                     PexaConfigurationPolicy* current, bool* isCompliant, void*, void*,
                                                     void*, int* health, void*, void*, void*, void*, void*, void*);
