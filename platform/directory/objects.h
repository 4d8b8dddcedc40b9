#pragma once

#include <cstdint>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"

// Functions that look up storage objects in the cluster directory. An object exists as long as its cluster's directory
// has a DOBM_OBJECT entry for it.

extern "C" {

/// Returns true if the object was deleted. Returns false if it exists, and also if the host doesn't know the cluster.
bool PEXA_IsObjectDeleted(const PEXAUUID* cluster, const PEXAUUID* object);

KELM_ReturnStatus PexaCompliance_Init(uint64_t* handle);
void PexaCompliance_Deinit(uint64_t handle);
/// Determines from an object's CONFIG_STATUS entry whether the object is accessible. Searches the directories of all
/// clusters for the entry. An unhealthy entry means that no host manages the object, so the object isn't accessible.
/// Returns KELM_NOT_FOUND if there is no entry.
KELM_ReturnStatus PexaCompliance_IsObjectAccessible(uint64_t handle, const PEXAUUID* object, bool* isAccessible);

/// Finds the object with this name directly below `parent`, which is the uuid of a datastore or an object, or zero for
/// the default datastore. Returns KELM_NOT_FOUND if there is none. The flags have no effect.
KELM_ReturnStatus PEXA_LookupNuvkoName(const PEXAUUID* cluster, const PEXAUUID* parent, const char* name,
                                       PEXAUUID* object, uint32_t flags);

}  // extern "C"
