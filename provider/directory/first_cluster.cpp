#include "provider/directory/first_cluster.h"

std::string GetOwnClusterUuid(const KelmCtl::Pexa::PexaInfoCluster& kernel) {
    const std::string first = kernel.GetFirstClusterUuid();
    return !first.empty() && kernel.IsNodeInPexaCluster(first) ? first : "";
}
