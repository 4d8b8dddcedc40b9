/*
 * Compares the host's cluster at the time of the request with its cluster now; the constructor
 * stores either the uuid or the exception, and FindObstacle() rethrows a stored exception on each
 * call.
 */
#include "provider/host_state/request_cluster.h"

#include "provider/directory/first_cluster.h"

namespace Hostsvc {

RequestCluster::RequestCluster() {
    try {
        _kernel = HostCtl::PexaPluginFactory::GetPexaPlugin();
        _uuid = GetOwnClusterUuid(_kernel->GetInfoCluster());
    } catch (const std::exception&) {
        _failure = std::current_exception();
    }
}

std::string RequestCluster::FindObstacle() const {
    if (_failure) std::rethrow_exception(_failure);
    if (_uuid.empty() || GetOwnClusterUuid(_kernel->GetInfoCluster()) == _uuid) return "";
    return "Data can only be moved within cluster " + _uuid + ", which the host has left";
}

}  // namespace Hostsvc
