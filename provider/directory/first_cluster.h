// Finds the uuid of the cluster that this host belongs to.
#pragma once

#include <string>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/kernel_control/info_cluster.h"

/// Returns the uuid of the first cluster that this host is a node of, or an empty string if there is none. On a client,
/// the kernel's GetFirstClusterUuid() returns the cluster whose storage the client uses, but this function returns an
/// empty string. Throws PexaCtlException on failure.
std::string GetOwnClusterUuid(const KelmCtl::Pexa::PexaInfoCluster& kernel);

/// Finds the host's first cluster. On a client, this is the cluster whose storage it uses. Returns KELM_SHUTTING_DOWN
/// if there is none, and KELM_NOT_READY if the kernel doesn't know its uuid yet. Logs other failures and returns
/// KELM_FAILURE.
KELM_ReturnStatus FindFirstCluster(PEXAUUID& cluster);
