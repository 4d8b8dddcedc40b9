#pragma once

#include <cstdint>

#include "types/directory/kernel_status_codes.h"
#include "types/directory/pexa_uuid.h"

// What the storage product's library tells about objects. An object is there as long as its cluster's directory has a
// DOBM_OBJECT entry for it.

/// False also when the host cannot tell, because it does not know the cluster.
bool PEXA_IsObjectDeleted(const PEXAUUID* cluster, const PEXAUUID* object);

KELM_ReturnStatus PexaCompliance_Init(uint64_t* handle);
void PexaCompliance_Deinit(uint64_t handle);
/// Not supported yet.
KELM_ReturnStatus PexaCompliance_IsObjectAccessible(uint64_t handle, const PEXAUUID* object, bool* isAccessible);
