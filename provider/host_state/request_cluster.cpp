#include "provider/host_state/request_cluster.h"

namespace Hostsvc {

RequestCluster::RequestCluster() {
    try {
        _kernel = HostCtl::PexaPluginFactory::GetPexaPlugin();
        _uuid = _kernel->GetInfoCluster().GetFirstClusterUuid();
    } catch (const std::exception&) {
        _failure = std::current_exception();
    }
}

std::string RequestCluster::FindObstacle() const {
    if (_failure) std::rethrow_exception(_failure);
    if (_uuid.empty() || _kernel->GetInfoCluster().GetFirstClusterUuid() == _uuid) return "";
    return "Data can only be moved within cluster " + _uuid + ", which the host has left";
}

}  // namespace Hostsvc
