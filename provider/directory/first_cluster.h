// Finds the uuid of the cluster that this host belongs to.
#pragma once

#include <string>

#include "platform/kernel_control/info_cluster.h"

/// Returns the uuid of the first cluster that this host is a node of, or an empty string if there is none. On a client,
/// the kernel's GetFirstClusterUuid() returns the cluster whose storage the client uses, but this function returns an
/// empty string. Throws PexaCtlException on failure.
std::string GetOwnClusterUuid(const KelmCtl::Pexa::PexaInfoCluster& kernel);
