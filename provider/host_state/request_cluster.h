#pragma once

#include <exception>
#include <string>

#include "platform/kernel_control/pexa_info.h"

namespace Hostsvc {

/// Remembers the cluster to which this host belonged when a request arrived. Data that the request moves must stay in
/// this cluster. Create this object when the request arrives, because the request may have to wait for hours before it
/// runs.
class RequestCluster {
public:
    /// Throws no exceptions. If the cluster can't be read, FindObstacle() throws the exception later, so that the
    /// request's task can report it.
    RequestCluster();

    /// Returns the reason why data can't be moved anymore, if the host has left the cluster. Otherwise returns an empty
    /// string. If the host was in no cluster when the request arrived, the result is empty, too, because there are no
    /// other hosts to move data to. Throws PexaCtlException if the kernel can't report the cluster.
    std::string FindObstacle() const;

private:
    Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    std::string _uuid;
    std::exception_ptr _failure;
};

}  // namespace Hostsvc
