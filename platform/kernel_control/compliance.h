// Compares the storage policy that an object should have with the policy that it currently has.
#pragma once

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// The status of a call whose result isn't available yet. The caller should try again a little later.
inline constexpr KELM_ReturnStatus KELM_RETRY_OPERATION = 0xbad011f;

/// Reads the policy that the object should have into `expected`, and the policy that it has into `current`. The caller
/// must zero both records before the call, and free their texts and lists afterward, even if the call failed. Sets
/// `health` to 0 if the object has no fault. Returns KELM_NOT_FOUND if the object doesn't exist. Pass null for the
/// unnamed arguments.
extern "C" KELM_ReturnStatus PexaCompliance_GetComplianceDetail(uint64_t handle, const PEXAUUID* object,
                                                                PexaConfigurationPolicy* expected,
                                                                PexaConfigurationPolicy* current, bool* isCompliant,
                                                                void*, void*, void*, int* health, void*, void*, void*,
                                                                void*, void*, void*);
