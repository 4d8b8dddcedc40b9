#pragma once

#include <cstdint>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"

// What the storage product's library tells about objects. An object is there as long as its cluster's directory has a
// DOBM_OBJECT entry for it.

/// False also when the host cannot tell, because it does not know the cluster.
bool PEXA_IsObjectDeleted(const PEXAUUID* cluster, const PEXAUUID* object);

KELM_ReturnStatus PexaCompliance_Init(uint64_t* handle);
void PexaCompliance_Deinit(uint64_t handle);
/// By the object's CONFIG_STATUS entry in any cluster. An unhealthy one means that nobody answers for the object, which
/// then isn't accessible. KELM_NOT_FOUND: there is no entry.
KELM_ReturnStatus PexaCompliance_IsObjectAccessible(uint64_t handle, const PEXAUUID* object, bool* isAccessible);

/// The object of this name directly below the parent: a datastore's or object's uuid, zero for the default datastore.
/// The number has no effect. KELM_NOT_FOUND: there is none.
KELM_ReturnStatus PEXA_LookupNuvkoName(const PEXAUUID* cluster, const PEXAUUID* parent, const char* name,
                                       PEXAUUID* object, uint32_t flags);
